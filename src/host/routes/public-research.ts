/*
 * Passes on published research and single studies from the account's website. Both replies carry
 * the address of the site, and a host without the service answers that it is not available.
 */
import { present } from '#host/present';
import { type Call, get } from '#host/router';

/** What others have published on the account's website. */
export const publicResearchRoutes = [
  get('/api/public/research', async (call) => {
    const service = serviceOf(call);
    // The site is added after the spread, so the service's own value wins over a field of that
    // name in the data.
    return { ...(await service.publicResearch()), site: service.site };
  }),

  get('/api/public/study', async (call) => {
    const service = serviceOf(call);
    const study = await service.publicStudy(call.url.searchParams.get('path') ?? '');
    return { ...study, site: service.site };
  }),
];

function serviceOf({ studio }: Call) {
  return present(studio.services.publicResearch, '公开研究');
}
