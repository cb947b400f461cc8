import { stat } from 'node:fs/promises';
import { fileDigests } from '../../platform/digest.ts';

export const MAX_TAIL_BYTES = 8192;
/** The Windows exit code of a program that can't load a library. */
export const DLL_START_FAILURE = 0xc0000135;
export const START_FAILURE = '软件没有完全启动，可能被安全软件拦截。请在安全软件中允许它，再重新打开软件';

/** The file of the started program, at the time of the start. */
export interface ProgramFile {
  path: string;
  sidecar_path: string;
  cwd: string;
  resources_path: string;
  exists: boolean;
  size: number;
  /** Empty when the file can't be read. */
  hash: string;
  start: string;
}

interface StartRecord {
  type: 'start';
  metadata: ProgramFile;
}

interface SpawnErrorRecord extends ProgramFile {
  type: 'spawnerror';
  errorcode: string;
  message: string;
}

interface ExitRecord extends ProgramFile {
  type: 'exit';
  /** As an unsigned number, as in the documentation of Windows. */
  code: number | null;
  exit_code_unsigned: number | null;
  exit_code_decimal: number | null;
  exit_code_hex: string;
  signal: string | null;
  stdout: string;
  stderr: string;
  stdout_bytes: number;
  stderr_bytes: number;
  message: string;
}

/** Collects the facts about one run of the sidecar for the log. All texts must already be without secrets. */
export interface Diagnostics {
  /** Counts the received bytes, and keeps the end of the text for the log. */
  recordStdout(bytes: number, text: string): void;
  recordStderr(bytes: number, text: string): void;
  spawnError(error: unknown): Promise<SpawnErrorRecord>;
  exit(code: number | null, signal: string | null): Promise<ExitRecord>;
}

export function createDiagnostics(options: {
  path: string;
  cwd: string;
  resourcesPath: string;
  log(record: StartRecord | SpawnErrorRecord | ExitRecord): void;
}): Diagnostics {
  const { log } = options;
  const output = { bytes: 0, tail: '' };
  const errors = { bytes: 0, tail: '' };
  const started = describeProgram(options).then(metadata => {
    log({ type: 'start', metadata });
    return metadata;
  });

  return {
    recordStdout: (bytes, text) => record(output, bytes, text),
    recordStderr: (bytes, text) => record(errors, bytes, text),
    async spawnError(error) {
      const { code = '', message = String(error ?? '') } = (error ?? {}) as NodeJS.ErrnoException;
      const entry: SpawnErrorRecord = { ...(await started), type: 'spawnerror', errorcode: code, message };
      log(entry);
      return entry;
    },
    async exit(code, signal) {
      const unsigned = code === null ? null : code >>> 0;
      const entry: ExitRecord = {
        ...(await started),
        type: 'exit',
        code: unsigned,
        exit_code_unsigned: unsigned,
        exit_code_decimal: unsigned,
        exit_code_hex: unsigned === null ? '' : `0x${unsigned.toString(16).padStart(8, '0')}`,
        signal,
        stdout: output.tail,
        stderr: errors.tail,
        stdout_bytes: output.bytes,
        stderr_bytes: errors.bytes,
        message: unsigned === DLL_START_FAILURE ? START_FAILURE : '',
      };
      log(entry);
      return entry;
    },
  };
}

function record(stream: { bytes: number; tail: string }, bytes: number, text: string): void {
  stream.bytes += bytes;
  if (text === '') return;
  stream.tail = Buffer.from(stream.tail + text)
    .subarray(-MAX_TAIL_BYTES)
    .toString();
}

async function describeProgram(options: {
  path: string;
  cwd: string;
  resourcesPath: string;
}): Promise<ProgramFile> {
  const program: ProgramFile = {
    path: options.path,
    sidecar_path: options.path,
    cwd: options.cwd,
    resources_path: options.resourcesPath,
    exists: false,
    size: 0,
    hash: '',
    start: new Date().toISOString(),
  };
  try {
    const file = await stat(options.path);
    if (!file.isFile()) return program;
    program.exists = true;
    program.size = file.size;
    [program.hash = ''] = await fileDigests([options.path]);
  } catch {}
  return program;
}
