import { readFileSync } from 'node:fs';

/** Loaded into a sidecar before its program: the clock goes ahead by what its file says, so that no test waits for minutes. */
const real = Date.now;
Date.now = () => {
  try {
    return real() + Number(readFileSync('clock', 'utf8'));
  } catch {
    return real();
  }
};
