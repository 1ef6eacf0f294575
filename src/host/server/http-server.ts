import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { codeOf, messageOf } from '#base/failure';
import { send } from '#host/replies';
import { Reply } from '#host/router';
import type { Studio } from '#host/studio';
import { answerRequest, type Exchange } from './answer.ts';
import { answerUpgrade } from './upgrades.ts';

/** Where pages, agents and windows reach a host, once it listens. */
export function createHttpServer(studio: Studio): Server {
  const server = createServer(patience, (request, response) => {
    runForAccount(studio, { request, response });
  });
  server.on('upgrade', (request, socket, head) => {
    answerUpgrade(studio, { request, socket, head });
  });
  server.on('listening', () => {
    studio.projects.connect((server.address() as AddressInfo).port);
  });
  return server;
}

/** An upload takes as long as it takes; no page meets a connection that is just being closed. */
const patience = { requestTimeout: 0, keepAliveTimeout: 0 };

/** All that a request starts acts for the account that is signed in now. */
async function runForAccount(studio: Studio, exchange: Exchange): Promise<void> {
  const { request, response } = exchange;
  const shown = request.headers['x-sylvent-session-generation'] as string | undefined;
  try {
    const answer = () => answerRequest(studio, exchange);
    await studio.services.vontrel.withServiceContext(answer, shown);
  } catch (error) {
    if (response.headersSent) {
      response.destroy(); // so that nobody takes half of an answer for the whole
      return;
    }
    const code = codeOf(error) ?? 'E_SERVICE_CONFIG';
    await send(response, new Reply(409, { error: messageOf(error), code }));
  }
}
