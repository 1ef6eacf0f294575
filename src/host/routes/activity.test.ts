/*
 * Asks a running host for the history of its open project, first for a card that was just added
 * and then with queries that have to fail. All tests share one host.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { startHost, type TestHost } from '#host/fixture';

let host: TestHost;
beforeAll(async () => {
  host = await startHost();
});
afterAll(() => host.stop());

function ask(query: Readonly<Record<string, string>> = {}) {
  // The query is spread last, so that a case can replace the open project with another one.
  const search = new URLSearchParams({ project: host.directory, ...query });
  return host.ask('GET', `/api/project-activity?${search}`);
}

describe('the history of a project', () => {
  test('shows a new card, and its fields when they are asked for', async () => {
    await host.ask('POST', '/api/cards', { content: 'Why is the sky blue?' });
    const { batches, head } = (await ask()).body;
    const [{ id, items }] = batches;
    // The fields are asked for at the `head` that came with the list, since the batch and the item
    // key were read from that state.
    const { body } = await ask({ head, batch: id, item: items[0].key });
    expect(JSON.stringify(body.fields)).toContain('Why is the sky blue?');
  });

  test.each([
    ['another project', { project: '/elsewhere' }, 409],
    ['an offset below the first', { offset: '-1' }, 400],
    ['half an offset', { offset: '1.5' }, 400],
    ['a batch that is not there', { batch: 'gone' }, 404],
    ['a commit of nobody', { head: '0'.repeat(40) }, 404],
  ])('is not shown for %s', async (_, query, status) => {
    expect(await ask(query)).toMatchObject({ status, body: { error: expect.any(String) } });
  });
});
