import { codeOf, messageOf } from '#base/failure';
import { Reply } from '#host/router';
import { serviceErrorMessage } from '#rules/sites/service-errors';

interface FailedRequest {
  readonly reply: Reply;
  /** Worth a line in the error log: nobody foresaw it. */
  readonly isUnexpected: boolean;
}

/** What a page is told of a failure. */
export function mapError(error: unknown): FailedRequest {
  const reply = findReplyByCode(error);
  if (reply) return { reply, isUnexpected: false };
  const code = codeOf(error) ?? '';
  const status = statusByCode.get(code) ?? statusOf(error) ?? 400;
  const { paperIssueId } = Object(error);
  const details =
    status === 409
      ? { connection: false }
      : { ...(code.startsWith('E_SYNC_') && { code }), ...(paperIssueId && { paperIssueId }) };
  return {
    reply: new Reply(status, { error: messageOf(error), ...details }),
    isUnexpected: isUnexpected(error, status),
  };
}

/** Pages act on the codes of the account, of its models and of publishing. */
function findReplyByCode(error: unknown): Reply | null {
  const code = codeOf(error) ?? '';
  const regionMessage = serviceErrorMessage(error);
  if (regionMessage) {
    const { homeRegion } = Object(error);
    const isKnown = homeRegion === 'global' || homeRegion === 'cn';
    const body = { error: regionMessage, code, ...(isKnown && { homeRegion }) };
    return new Reply(statusOf(error) ?? 409, body);
  }
  const family = families.find(([pattern]) => pattern.test(code));
  if (!family) return null;
  const headers = code === 'E_ACCOUNT_CHANGED' ? { 'x-sylvent-account-changed': '1' } : undefined;
  return new Reply(statusOf(error) ?? family[1], { error: messageOf(error), code }, headers);
}

const families: readonly [RegExp, status: number][] = [
  [/^(?:E_ACCOUNT_CHANGED|E_REGION_AUTH_UNAVAILABLE|E_SITE_UNKNOWN)$/, 409],
  [/^PLATFORM_/, 409],
  [/^E_PUBLISH_/, 400],
];

const statusByCode = new Map([
  ['NO_CONNECTION', 409],
  ['ENOENT', 404],
]);

/** Other errors have a `status`, too: programs end with one. */
function statusOf(error: unknown): number | undefined {
  const { status } = Object(error);
  return Number.isInteger(status) && status >= 400 && status < 600 ? status : undefined;
}

function isUnexpected(error: unknown, status: number): boolean {
  if (status === 501 || status === 503) return false; // not in this version, not now: we said so
  const isMistake =
    error instanceof Error && error.name !== 'Error' && !codeOf(error) && !statusOf(error);
  return status >= 500 || (status === 400 && isMistake);
}
