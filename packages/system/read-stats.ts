import { lstat } from 'node:fs';
import { promisify } from 'node:util';

/** A fifth of the time that `lstat` of `node:fs/promises` takes, which counts with 1000 files. */
export const readStats = promisify(lstat);
