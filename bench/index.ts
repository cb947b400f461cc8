/*
 * Runs the benchmarks one after the other and prints a line with name and value for each. The
 * display and the screens are prepared first, because some figures open the program's window. An
 * argument on the command line narrows the choice by name.
 */
import { openDisplay } from '../scripts/display.ts';
import { buildScreens } from '../scripts/screens.ts';
import { acceptMemoryFigure, acceptStallFigure } from './accept-images.ts';
import { aiImageFigure, aiImageStallFigure } from './ai-image.ts';
import { assistantHistoryFigure, assistantQuietPollFigure } from './assistant.ts';
import { attachmentsFigure } from './attachments.ts';
import { commandFigure } from './command.ts';
import { freezeFigure } from './freeze.ts';
import { imageRunStallFigure, planStoreFigure } from './image-run.ts';
import { imageStaleFigure } from './image-stale.ts';
import { instructionExportFigure, instructionStallFigure } from './instructions.ts';
import { jobStoreFigure, jobStoreStallFigure } from './job-store.ts';
import { oneclickSetFigure, oneclickStallFigure } from './oneclick.ts';
import { pageReadFigure } from './page-read.ts';
import { planListFigure, planListSizeFigure } from './plan-list.ts';
import { planSizeFigure, planViewFigure } from './plan-view.ts';
import { changedRowFigure, planQuietPollFigure, quietPollFigure } from './poll-renders.ts';
import { readinessFigure } from './readiness.ts';
import { changedImageFigure, roundQuietPollFigure } from './round-polls.ts';
import { changedRoundFigure } from './rounds-table.ts';
import { sidecarFigure } from './sidecar.ts';
import { skuKeyFigure } from './sku-key.ts';
import { skuMatrixFigure } from './sku-matrix.ts';
import { sourcingEditFigure, sourcingKeyFigure } from './sourcing-dialog.ts';
import { sourcingMemoryFigure } from './sourcing-memory.ts';
import { startFigure } from './start.ts';

/**
 * Figures run and print in this order. Each function takes no arguments and returns a number or a
 * promise of one. An ending such as -ms, -kb or -mb gives the unit; attachments and ai-image, for
 * example, are ratios without one. The two accept figures share a single measurement, so the
 * second costs nothing more.
 */
const FIGURES = {
  start: startFigure,
  command: commandFigure,
  sidecar: sidecarFigure,
  'job-store': jobStoreFigure,
  'job-store-stall-ms': jobStoreStallFigure,
  'plan-list-kb': planListSizeFigure,
  'plan-list': planListFigure,
  'plan-view-ms': planViewFigure,
  'plan-size-kb': planSizeFigure,
  attachments: attachmentsFigure,
  'ai-image': aiImageFigure,
  'ai-image-stall-ms': aiImageStallFigure,
  'plan-store': planStoreFigure,
  'image-run-stall-ms': imageRunStallFigure,
  'accept-stall-ms': acceptStallFigure,
  'accept-memory-mb': acceptMemoryFigure,
  'oneclick-set-mb': oneclickSetFigure,
  'oneclick-stall-ms': oneclickStallFigure,
  'readiness-ms': readinessFigure,
  'image-stale-ms': imageStaleFigure,
  'instruction-export': instructionExportFigure,
  'instruction-stall-ms': instructionStallFigure,
  'sku-matrix': skuMatrixFigure,
  'sku-key': skuKeyFigure,
  'sourcing-key': sourcingKeyFigure,
  'sourcing-edit-ms': sourcingEditFigure,
  'quiet-poll': quietPollFigure,
  'plan-quiet-poll': planQuietPollFigure,
  'changed-row': changedRowFigure,
  'round-quiet-poll': roundQuietPollFigure,
  'round-changed-image': changedImageFigure,
  'freeze-ms': freezeFigure,
  'changed-round': changedRoundFigure,
  'page-read': pageReadFigure,
  'sourcing-memory-mb': sourcingMemoryFigure,
  'assistant-quiet-poll': assistantQuietPollFigure,
  'assistant-history-kb': assistantHistoryFigure,
};

/** Only the figures whose names have this in them. */
const [, , wanted = ''] = process.argv;

await openDisplay();
buildScreens();
// Part of a name is enough: accept picks two figures, and ai-image also picks ai-image-stall-ms.
// Each figure is awaited before the next starts, since work side by side would distort the times.
// One that throws ends the whole run, and those after it are not measured.
for (const [name, measure] of Object.entries(FIGURES).filter(([name]) => name.includes(wanted)))
  console.log(`${name}: ${(await measure()).toFixed(2)}`);
// Ends the process even if a figure has left something open that would keep it alive.
process.exit();
