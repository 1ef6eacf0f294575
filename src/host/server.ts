/*
 * Opens a project and has it listen on 127.0.0.1. The start has two halves: the studio server is
 * created and started, then it begins to listen. A signal can stop either half. If listening
 * fails, the studio is stopped before the error goes on, so the project is not held by a host that
 * cannot be reached.
 */
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { codeOf, failure } from '#base/failure';
import { readNumber } from '#base/read-number';
import { findFirstProject } from './server/first-project.ts';
import { StudioServer } from './server/studio-server.ts';
import type { StudioOptions } from './studio.ts';

interface ServeOptions extends StudioOptions {
  /** 0 takes any free one. */
  readonly port?: number;
}

export interface ProjectHost {
  readonly studio: StudioServer;
  /** Ends in a slash. */
  readonly url: string;
  stop(): Promise<void>;
}

/** Opens a project and serves it to this computer. */
export async function serve(options: ServeOptions = {}): Promise<ProjectHost> {
  const { environment = process.env, onStage, signal } = options;
  // A port in the options goes before that of the environment, and 4179 is the last resort. An
  // explicit 0 stays 0, as the default applies to undefined alone.
  const { port = readNumber(environment.SYLVENT_PORT) ?? 4179 } = options;
  const studio = await createStudioServer(options);
  const { server } = studio;
  try {
    onStage?.('listen');
    server.listen(port, '127.0.0.1');
    await once(server, 'listening');
    // An abort during the wait throws here and takes the same way through the catch as a taken
    // port.
    signal?.throwIfAborted();
  } catch (error) {
    await studio.stop().catch(() => {}); // why it does not listen is what counts
    throw codeOf(error) === 'EADDRINUSE' ? portInUse(port, error) : error;
  }
  // The port is asked of the server, because after 0 the system has chosen it.
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  return { studio, url, stop: () => studio.stop() };
}

/** A host that is open, but does not listen yet. */
export async function createStudioServer(options: StudioOptions = {}): Promise<StudioServer> {
  const { environment = process.env, directory, signal } = options;
  const first = await findFirstProject(environment, directory);
  // An abort during the search would not reach the listener below, since the event is over by
  // then.
  signal?.throwIfAborted();
  const studio = new StudioServer(options, first);
  // Added before `start`, so that an abort also ends a start under way. It stays on, so a later
  // abort stops the running host.
  signal?.addEventListener('abort', () => studio.stop().catch(() => {}), { once: true });
  await studio.start();
  return studio;
}

function portInUse(port: number, cause: unknown): Error {
  const message = `端口 ${port} 已被占用，可能已经开着一个工作台；可用 --port 换一个端口。`;
  return failure('EADDRINUSE', message, { cause });
}
