import { channelCommands } from '../images/connector/channel-commands.ts';
import { suiteCommands } from '../images/connector/suite-commands.ts';
import { instructionCommands } from '../images/designer-briefs/sop-image-prompt/commands.ts';
import { traceOf } from '../platform/failure.ts';
import { sourcingCommands } from '../sourcing/commands.ts';
import type { Host, HostAnswers, WorkbenchAnswers } from './collaborators.ts';
import { draftsCommands } from './drafts.ts';
import { imageCommands } from './image-services.ts';
import { commandsNotOpenYet } from './not-open-yet.ts';
import { readyWorkbench } from './ready-workbench.ts';
import { roundsCommands } from './rounds/index.ts';
import { shellCommands } from './shell.ts';
import { withChosenFiles, withConfirmationRecord } from './sop-workbench/chosen-files.ts';
import { startImagesAfter } from './sop-workbench/images-after-adoption.ts';
import { workbenchCommands } from './sop-workbench/index.ts';
import { productCommands } from './sop-workbench/product-commands.ts';
import { productEntryCommands } from './sop-workbench/product-entry.ts';

/** One line for each subsystem. */
const subsystems = {
  ...commandsNotOpenYet,
  ...shellCommands,
  ...draftsCommands,
  ...roundsCommands,
  ...sourcingCommands,
  ...inWorkbench(workbenchCommands),
  ...inWorkbench(imageCommands),
  ...inWorkbench(channelCommands),
  ...inWorkbench(suiteCommands),
  ...inWorkbench(instructionCommands),
  ...inWorkbench(productEntryCommands),
  ...inWorkbench(productCommands),
};

/** The function for each command that the host answers. A missing or wrong one is a type error here. */
export const hostCommands: HostAnswers = {
  ...subsystems,
  // Before the first three, the seller chooses files. After the last one, the production of images may start.
  'sop.preparation_attach': withChosenFiles(subsystems['sop.preparation_attach']),
  'sop.preparation_sku_claims_import': withConfirmationRecord(
    subsystems['sop.preparation_sku_claims_import'],
  ),
  'sop.builder_sku_copy': withConfirmationRecord(
    subsystems['sop.builder_sku_copy'],
    ({ action }) => action === 'sku_claims_import',
  ),
  'sop.preparation_plan_adopt': startImagesAfter(subsystems['sop.preparation_plan_adopt']),
};

/** Lets each command wait until the workbench is open. An error goes to the log, too. */
function inWorkbench<T extends Partial<WorkbenchAnswers>>(
  answers: T,
): Pick<HostAnswers, keyof T & keyof HostAnswers> {
  const waiting = Object.entries(answers).map(([type, answer]) => [
    type,
    async (payload: never, host: Host) => {
      try {
        const workbench = await readyWorkbench(host);
        return await answer(payload, { ...host, ...workbench });
      } catch (error) {
        host.startupLog(`workbench command failed: ${type} ${traceOf(error)}`);
        throw error;
      }
    },
  ]);
  return Object.fromEntries(waiting);
}
