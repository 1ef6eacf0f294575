/*
 * Answers with one page of the open project's history. Reading takes time and the user may switch
 * projects meanwhile, so the project is checked both before and after it.
 */
import { failure } from '#base/failure';
import { isStillOpen } from '#host/is-still-open';
import { get } from '#host/router';

export const activityRoutes = [
  get('/api/project-activity', async ({ studio, url }) => {
    // What is neither project nor offset goes to the reader as it came.
    const { project: directory, offset = '0', ...query } = Object.fromEntries(url.searchParams);
    const { space } = studio;
    const assertOpen = () => {
      if (isStillOpen(studio, { space, directory })) return;
      throw failure('E_INPUT', '当前项目已切换，请重新打开更新记录。', { status: 409 });
    };
    assertOpen();
    // Digits only and nine at most, so the number is whole and lies between 0 and 999999999; `-1`
    // and `1.5` fail.
    if (!/^\d{1,9}$/.test(offset)) throw failure('E_INPUT', '更新记录页码无效。');
    const page = await space.projectActivity.read({ ...query, offset: Number(offset) });
    assertOpen();
    if (!page) throw failure('E_INPUT', '这项更新记录已变化，请重新打开。', { status: 404 });
    return page;
  }),
];
