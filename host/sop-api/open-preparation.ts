/*
 * Builds the preparation layer from parts of the listing service and returns one service that
 * holds both, with time limits put around four of the builder commands that preparation sends.
 */
import { create } from '../../workbench/preparation/index.ts';
import type { Preparation } from '../collaborators.ts';
import { checkListing } from './check-listing.ts';
import { productDigest } from './check-materials.ts';
import type { Service } from './service.ts';
import { withTimeLimit } from './time-limit.ts';

/** Opens the listing jobs' service with the products on top of it. `invoke` has no time limits yet. */
export function withPreparation(base: Omit<Service, 'preparation'>, invoke: Service['invoke']): Service {
  const { root, jobs, channels, oneclick } = base;
  const preparation: Preparation = create({
    root,
    jobs,
    channels,
    oneclick,
    invoke: withTimeLimit(invoke, [
      'builder.save',
      'builder.classify',
      'builder.reorder_images',
      'builder.sop_title_validate',
    ]),
    // Reads `service` when it is called, not here: the constant gets its value after `create`
    // returns, so a call during `create` would throw.
    checkListing: (job, revision) => checkListing(service, job, revision),
    materialsDigest: productDigest,
  });
  const service = { ...base, preparation };
  return service;
}
