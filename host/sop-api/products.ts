import { create } from '../../workbench/preparation/index.ts';
import type { Preparation } from '../collaborators.ts';
import { productDigest } from './materials.ts';
import type { Service } from './service.ts';
import { withTimeLimit } from './time-limit.ts';

/** Prepares products on top of the listing jobs. `invoke` has no time limits yet. */
export function openPreparation(
  service: Omit<Service, 'preparation'>,
  invoke: Service['invoke'],
): Preparation {
  const { root, jobs, channels, oneclick } = service;
  return create({
    root,
    jobs,
    channels,
    oneclick,
    invoke: withTimeLimit(invoke, ['builder.save', 'builder.sop_title_validate']),
    materialsDigest: productDigest,
  });
}
