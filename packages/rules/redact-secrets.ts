/** Takes out whatever looks like a secret; `count` says how many were found. */
export function redactSecrets(text: string): { text: string; count: number } {
  let count = 0;
  const hide = (_match: string, lead: unknown) => {
    count++;
    return typeof lead === 'string' ? lead + hidden : hidden; // without a group it is a position
  };
  const redacted = secretPatterns.reduce((rest, pattern) => rest.replace(pattern, hide), text);
  return { text: redacted, count };
}

export const hidden = '[已隐去]';

/**
 * A group is what stands before the secret and stays. The upper bounds are far beyond any key: they
 * keep a long text full of beginnings from taking minutes.
 */
const secretPatterns = [
  /-----BEGIN [A-Z ]*PRIVATE KEY-----.*?-----END [A-Z ]*PRIVATE KEY-----/gs,
  /\b[spr]k-(?:\w+-){0,20}\w{16,}[\w-]*/g, // of model services
  /\b(?:gh[pousr]_[A-Za-z0-9]{20,}|github_pat_\w{20,})/g,
  /\bAKIA[A-Z0-9]{16}\b/g, // of AWS
  /\bAIza[\w-]{35}(?!\w)/g, // of Google; the last character can be a hyphen
  /\bxox[abprs]-[A-Za-z0-9-]{10,}/g, // of Slack
  /\beyJ[\w-]{8,4000}\.eyJ[\w-]{8,}\.[\w-]{8,}/g, // JSON Web Tokens
  /\b(?:vontrel|v[a-z])_\w{20,}/g,
  /\b(Bearer\s+)[\w.~+/=-]{16,}/gi,
  // `_` parts words here: AWS_SECRET_ACCESS_KEY, refresh_token.
  /(?<![a-z0-9])((?:api[_-]?key|access[_-]?key|secret(?:[_-]?key)?|token|password|passwd|pwd)["']?\s*[:=]\s*["']?)[^\s"',;]{6,}/gi,
];
