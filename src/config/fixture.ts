/*
 * Gives a test a home folder of its own on the real disk, and an environment whose settings and
 * credentials paths point into it. Whoever creates one has to remove it afterwards.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';

/** A home folder with the user's files in it; names are relative to it. */
export class Home {
  readonly directory: string;
  readonly environment: { SYLVENT_SETTINGS: string; SYLVENT_CREDENTIALS: string };

  private constructor(directory: string) {
    this.directory = directory;
    // Needs the directory set above, since path() reads it.
    this.environment = {
      SYLVENT_SETTINGS: this.path('.sylvent/settings.json'),
      SYLVENT_CREDENTIALS: this.path('.sylvent/credentials.json'),
    };
  }

  static async create(): Promise<Home> {
    return new Home(await mkdtemp(join(tmpdir(), 'sylvent-home-')));
  }

  path(name: string): string {
    return join(this.directory, name);
  }

  async write(name: string, content: unknown): Promise<void> {
    // Text is written as it stands, so a test can store broken JSON.
    const text = typeof content === 'string' ? content : JSON.stringify(content);
    await mkdir(dirname(this.path(name)), { recursive: true });
    await writeFile(this.path(name), text);
  }

  read(name: string): Promise<string> {
    return readFile(this.path(name), 'utf8');
  }

  /** Every file and folder, also what nobody cleaned up. */
  async list(): Promise<string[]> {
    // Sorted, as the order of readdir is not guaranteed.
    return (await readdir(this.directory, { recursive: true })).sort();
  }

  remove(): Promise<void> {
    return rm(this.directory, { recursive: true });
  }
}
