import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Paths } from '../paths.ts';
import { isImageSimulation } from '../simulation-modes.ts';

/** With this switch, the packaged executable runs the local sidecar. */
export const LOCAL_SIDECAR = '--local-sidecar';

export interface SidecarCommand {
  command: string;
  args: string[];
}

/**
 * A packaged program runs the sidecar's executable, or the local sidecar when there is none. In development, the local
 * sidecar runs, with the interpreter that the developer has chosen.
 */
export function sidecarCommand({ root, program, resources, packaged }: Paths): SidecarCommand {
  if (packaged) {
    const name = process.platform === 'win32' ? 'vendara-sidecar.exe' : 'vendara-sidecar';
    const executable = join(resources, 'sidecar', name);
    return existsSync(executable)
      ? { command: executable, args: [] }
      : { command: process.execPath, args: [LOCAL_SIDECAR] };
  }
  const built = join(root, 'runtime', 'build', 'sidecar-runtime');
  const interpreter = process.env.PYTHON_EXECUTABLE || (existsSync(built) ? built : process.execPath);
  return { command: interpreter, args: [join(program, 'sidecar', 'main.ts')] };
}

export function sidecarEnvironment(
  { root, program, resources, packaged }: Paths,
  { machineId, recoveryFaults }: { machineId: string; recoveryFaults: boolean },
): NodeJS.ProcessEnv {
  return {
    ...process.env,
    VENDARA_RECOVERY_FAULTS: recoveryFaults ? '1' : '',
    VENDARA_IMAGE_SIMULATION: isImageSimulation() ? '1' : '',
    SOP_MACHINE_ID: machineId,
    VENDARA_HOST_PID: String(process.pid),
    VENDARA_PROJECT_ROOT: root,
    VENDARA_CATEGORY_BUNDLE: join(packaged ? resources : program, 'catalog', 'categories.json'),
    PYTHONUTF8: '1',
    PYTHONIOENCODING: 'utf-8',
  };
}
