import { readFile } from 'node:fs/promises';
import type { AppServerSession } from '#agent/codex/app-server-session';
import { nothingIfMissing } from '#system/nothing-if-missing';
import { writeAtomic } from '#system/write-file';
import { type Run, takeEvent } from './run.ts';

/** How the host speaks with the program of a run. */
export interface Dialogue {
  begin(): void;
  /** Takes a line that the program printed. */
  take(line: string): Promise<void>;
  /** Asks the agent to stop what it does. */
  interrupt(): void;
  /** After the program has ended; returns the final reply. */
  end(): Promise<string>;
}

interface DialogueOptions {
  /** Gets, or has, the final reply. */
  readonly replyFile: string;
}

/** With an app server, which waits for what it is told next until its input is closed. */
export function createSessionDialogue(
  run: Run,
  { session, replyFile }: DialogueOptions & { readonly session: AppServerSession },
): Dialogue {
  const { handle, agent, logs } = run;
  const { transcript } = handle;
  const store = (event: object) => logs.events.appendFile(`${JSON.stringify(event)}\n`);
  return {
    begin: () => agent.write(session.initialStdin),
    async take(line) {
      const { events, writes, shouldExit } = session.push(line);
      transcript.tokenUsageInfo = session.tokenUsageInfo ?? transcript.tokenUsageInfo;
      for (const { event, ephemeral } of events) {
        if (!ephemeral) await store(event);
        takeEvent(run, event);
      }
      if (!handle.cancelled) writes.forEach((text) => void agent.write(text));
      if (shouldExit) await agent.leave();
    },
    interrupt() {
      const request = session.interruptPayload();
      if (request) agent.write(request);
    },
    async end() {
      for (const { event } of session.flush()) await store(event); // the transcript has it already
      const reply = session.lastMessageText;
      if (reply) await writeAtomic(replyFile, reply, 0o600).catch(() => {}); // the result has it
      return reply;
    },
  };
}

/** With a program that takes one prompt, prints events, and writes its reply to a file. */
export function createPromptDialogue(
  run: Run,
  { prompt, replyFile }: DialogueOptions & { readonly prompt: string },
): Dialogue {
  const { handle, agent } = run;
  return {
    begin() {
      agent.write(prompt);
      agent.closeInput();
    },
    take: async (line) => takeEvent(run, line),
    interrupt() {},
    async end() {
      const reply = await readFile(replyFile, 'utf8').catch(nothingIfMissing);
      return reply ?? handle.transcript.messages.at(-1)?.text ?? '';
    },
  };
}
