import { create } from '../../workbench/preparation/index.ts';
import type { Preparation } from '../collaborators.ts';
import { checkInTurn } from './check.ts';
import { createWith } from './creation.ts';
import { materialsDigest } from './materials.ts';
import type { Service } from './service.ts';
import { withTimeLimit } from './time-limit.ts';

/** Prepares products on top of the listing jobs. `invoke` has no time limits yet. */
export function openPreparation(
  service: Omit<Service, 'preparation'>,
  invoke: Service['invoke'],
): Preparation {
  const { root, jobs } = service;
  const preparation = create({
    root,
    invoke: withTimeLimit(invoke, ['builder.save', 'builder.sop_title_validate']),
    materialsDigest,
    known: new Map(),
    shownRefreshes: new Map(),
    titlesInWork: new Map(),
    recognizing: new Set(),
    jobs: {
      get: jobs.get,
      inTurn: jobs.inTurn,
      create: (request, setUp) => createWith(service, request, setUp),
      check: (job, revision, save) => checkInTurn({ ...service, preparation }, job, { revision }, save),
    },
  });
  return preparation;
}
