import { pageOf } from '../platform/desktop/index.ts';
import { openProgram } from '../tests/setup/program.ts';
import { medianRatio } from './median-ratio.ts';

const COMMANDS = 500;

/** The time for a command from the page to the host and back ÷ the time for a simple evaluation over the same pipe. */
export async function commandFigure(): Promise<number> {
  const program = await openProgram();
  const page = await pageOf(program.window);
  await page.waitForSelector('main[data-action-page=home] .run-counter');
  const session = await page.createCDPSession();

  const commands = () =>
    page.evaluate(async count => {
      const began = performance.now();
      for (let sent = 0; sent < count; sent += 1) await window.listingApp.invoke('app.info');
      return performance.now() - began;
    }, COMMANDS);
  const evaluations = async () => {
    const began = performance.now();
    for (let sent = 0; sent < COMMANDS; sent += 1)
      await session.send('Runtime.evaluate', { expression: '1' });
    return performance.now() - began;
  };
  try {
    await commands();
    await evaluations();
    return await medianRatio(15, commands, evaluations);
  } finally {
    await program.end();
  }
}
