/*
 * Checks the stored format of each conversation's meta and turns, and notes the sizes they claim
 * for files. Meta and turns are judged one by one in a try of their own, so one that throws
 * becomes a `format` finding and the next is still looked at. References are not followed here:
 * file targets merely give conditional `content` findings.
 */
import { conversationPath, failure, turnPath } from '#yarex4/format';
import type { Context, ConversationMeta, Issue, Turn } from '#yarex4/types';
import { validateFormat } from '#yarex4/validate';
import { describe, type Findings } from './findings.ts';

/** Judges what conversations are made of. Their references, unlike a record's, may lead nowhere. */
export function checkConversations(
  conversations: Context['conversations'],
  findings: Findings,
): void {
  for (const [conversation, { meta, turns }] of conversations) {
    if (meta) checkMeta(meta, { conversation, findings });
    for (const turn of turns.values()) checkTurn(turn, { conversation, findings });
  }
}

interface Conversation {
  readonly conversation: string;
  readonly findings: Findings;
}

function checkMeta(meta: ConversationMeta, { conversation, findings }: Conversation): void {
  try {
    validateFormat(meta);
    const message = '对话引用的相同摘要声明了不同大小。';
    noteSizes(meta, { findings, issue: { message, conversation } });
  } catch (error) {
    const path = conversationPath(conversation);
    findings.add('format', { ...describe(error, { code: 'E_FIELD' }), path, conversation });
  }
}

function checkTurn(turn: Turn, { conversation, findings }: Conversation): void {
  try {
    validateFormat(turn);
    // The map key stands for the place where the turn was found. Throwing inside the try lets the
    // catch below report this with the path of the turn, like a format failure.
    if (turn.conversation !== conversation) {
      throw failure('E_ID_MISMATCH', '对话轮次归属与所在目录不符。');
    }
    const message = '轮次引用的相同摘要声明了不同大小。';
    noteSizes(turn, { findings, issue: { message, conversation, turn: turn.id } });
  } catch (error) {
    const path = turnPath(conversation, turn.id);
    const place = { path, conversation, turn: turn.id };
    findings.add('format', { ...describe(error, { code: 'E_FIELD' }), ...place });
  }
}

function noteSizes(
  { refs = [] }: ConversationMeta | Turn,
  { findings, issue }: { findings: Findings; issue: Omit<Issue, 'code' | 'severity'> },
): void {
  for (const { target } of refs) {
    if (target.kind !== 'file') continue;
    const { digest } = target;
    // Added without comparing sizes here: the `file` condition leaves it to the report whether the
    // issue counts.
    findings.add('content', { code: 'E_CONTENT_MISMATCH', ...issue, digest }, { file: target });
  }
}
