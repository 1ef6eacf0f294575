/**
 * Whether a path of the local host acts for the signed-in account. With these a page says which
 * session it shows, so that it changes nothing for the account that came after.
 */
export function serviceScopedPath(path: string): boolean {
  const [pathname = ''] = path.split('?', 1);
  return exactPaths.has(pathname) || prefixes.some((prefix) => pathname.startsWith(prefix));
}

const prefixes = [
  '/site/api/',
  '/api/vontrel/',
  '/api/sync/cloud',
  '/api/projects/cloud',
  '/api/experiments/',
  '/api/platform/',
  '/api/publish',
];

const exactPaths = new Set([
  '/api/browser',
  '/api/models',
  '/api/models/refresh',
  '/api/connection',
  '/api/runs',
  '/api/literature',
]);
