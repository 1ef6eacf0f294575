/*
 * Checks how the sign-in status is put together from the file auth.json and from what a Codex
 * program prints, and how long an answer is reused. Each test gets a new temporary home;
 * saveSignIn writes the file, and askCodex supplies a script that plays the program and leaves one
 * dot per run. Answers are remembered per Codex home, so the later tests change the file, the
 * program or the cache between questions and see which change leads to a new answer.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type AgentHome, createAgentHome } from '#stand-ins/agent-home';
import { chatgptStatus, clearChatgptStatusCache } from './chatgpt-status.ts';

let home: AgentHome;
beforeEach(async () => {
  home = await createAgentHome();
  await mkdir(home.path('codex'));
});
afterEach(() => home.remove());

function saveSignIn(content: unknown): Promise<void> {
  const text = typeof content === 'string' ? content : JSON.stringify(content);
  return writeFile(home.path('codex/auth.json'), text);
}

function idToken(claims: unknown): string {
  // Only the part between the dots is decoded, so the other two need not be genuine.
  return `e30.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.signature`;
}

const account = { 'https://api.openai.com/auth': { chatgpt_plan_type: 'plus' } };
const signedIn = { loggedIn: true, method: 'chatgpt' };
const signedOut = { loggedIn: false, method: null };

// Tokens win over a key when both are present, as in the first row. Claims of the wrong type or an
// unreadable payload give null but still count as signed in. The rows that hold no sign-in go on
// to ask Codex itself.
test.each([
  [
    'an account',
    { tokens: { id_token: idToken({ email: '李@example.org', ...account }) }, OPENAI_API_KEY: 'k' },
    { ...signedIn, email: '李@example.org', plan: 'plus' },
  ],
  [
    'an account whose token says nothing of use',
    { tokens: { access_token: 'a', id_token: idToken({ email: 5 }) } },
    { ...signedIn, email: null, plan: null },
  ],
  [
    'an account with a damaged token',
    { tokens: { refresh_token: 'r', id_token: 'a.%%%' } },
    { ...signedIn, email: null, plan: null },
  ],
  ['a key', { OPENAI_API_KEY: 'sk-1', tokens: null }, { loggedIn: true, method: 'apikey' }],
  ['a blank key', { OPENAI_API_KEY: ' ', tokens: {} }, signedOut],
  ['nothing', '', signedOut],
  ['nonsense', '{"tokens": [', signedOut],
])('Codex holds %s', async (_, content, status) => {
  await saveSignIn(content);
  expect(await chatgptStatus(home.environment)).toEqual(status);
});

/** A Codex that prints what lies in the file `told`, and counts how often it is asked. */
async function askCodex(told: string) {
  // The answer lies in a file of its own, so a later call can change it while the program's path,
  // on which the cached answer depends, stays the same.
  const [file, answers] = [home.path('codex.mjs'), home.path('told')];
  await writeFile(answers, told);
  await writeFile(
    file,
    `import { appendFileSync, readFileSync } from 'node:fs';
     appendFileSync(${JSON.stringify(home.path('asked'))}, '.');
     const text = readFileSync(${JSON.stringify(answers)}, 'utf8');
     setTimeout(() => { console.error(text); process.exit(text.startsWith('Logged') ? 0 : 1); }, 50);`,
  );
  return { ...home.environment, SYLVENT_CODEX: file };
}

// "Not logged in" also contains "logged in", so the refusal has to be looked for first.
test.each([
  ['Logged in using ChatGPT', { ...signedIn, email: null, plan: null }],
  ['Logged in using an API key - sk-…', { loggedIn: true, method: 'apikey' }],
  ['Logged in using a card', { loggedIn: true, method: 'other' }],
  ['Not logged in', signedOut],
  ['Error: no such thing', signedOut],
])("the user's own Codex says %j", async (text, status) => {
  expect(await chatgptStatus(await askCodex(text))).toEqual(status);
});

test('Codex is asked once for all, and again after a change', async () => {
  const environment = await askCodex('Not logged in');
  const ask = () => chatgptStatus(environment);
  // The second question joins the first while that is still running, and the third falls within
  // the 15 seconds for which a certain answer is kept. One dot therefore stands for all three.
  expect(await Promise.all([ask(), ask()])).toEqual([signedOut, signedOut]);
  await ask();
  expect(await readFile(home.path('asked'), 'utf8')).toBe('.');

  clearChatgptStatusCache(environment);
  // The cache is cleared while Codex is still busy, its answer taking at least 50 ms. The early
  // question must not bring its outdated answer back into the cache when it ends.
  const early = ask();
  await sleep(10);
  clearChatgptStatusCache(environment);
  await early;
  await askCodex('Logged in using ChatGPT');
  expect(await ask()).toMatchObject(signedIn);

  // No clearing is needed here: the file's time and size are part of what a cached answer depends
  // on. Codex confirms the sign-in, and the address comes from the file.
  await saveSignIn({ tokens: { id_token: idToken({ email: 'a@example.org' }) } });
  expect(await ask()).toEqual({ ...signedIn, email: 'a@example.org', plan: null });
});

test('a Codex that was missing counts as soon as it is there', async () => {
  const file = home.path('my-codex');
  const environment = { ...home.environment, SYLVENT_CODEX: file };
  const missing = { ...signedOut, error: '没有找到 Codex CLI。' };
  expect(await chatgptStatus(environment)).toEqual(missing);
  // Neither the path nor auth.json changes, so this works only because the answer about a missing
  // program is not kept.
  await writeFile(file, '#!/bin/sh\necho Logged in using ChatGPT', { mode: 0o755 });
  expect(await chatgptStatus(environment)).toMatchObject(signedIn);
});
