import { create } from '../../workbench/preparation/index.ts';
import type { Preparation } from '../collaborators.ts';
import { checkInTurn } from './check.ts';
import { materialsDigest } from './materials.ts';
import type { Service } from './service.ts';
import { withTimeLimit } from './time-limit.ts';

/** Prepares products on top of the listing jobs. `invoke` has no time limits yet. */
export function openPreparation(
  service: Omit<Service, 'preparation'>,
  invoke: Service['invoke'],
): Preparation {
  const { get, find, inTurn } = service.jobs;
  const preparation = create({
    root: service.root,
    invoke: withTimeLimit(invoke, ['builder.save', 'builder.sop_title_validate']),
    materialsDigest,
    jobs: {
      get,
      find,
      inTurn,
      check: ({ job, persist }, revision) =>
        checkInTurn({ ...service, preparation }, job, { revision }, changes => {
          Object.assign(job, changes);
          return persist();
        }),
    },
  });
  return preparation;
}
