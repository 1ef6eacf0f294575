/*
 * Gives `serviceErrorMessage` whole answers and expects the exact sentence, or null.
 */
import { expect, test } from 'vitest';
import { serviceErrorMessage } from './service-errors.ts';

// `eu` has no region name, so the general `wrong_region` sentence appears; `constructor` must not
// find an inherited member.
test.each([
  [
    { code: 'wrong_region', homeRegion: 'cn' },
    '这份数据属于中国大陆服务区，请切换到该区域后重试。',
  ],
  [
    { code: 'wrong_region', homeRegion: 'eu' },
    '这份数据属于另一个服务区域，请切换到对应区域后重试。',
  ],
  [
    { code: 'region_directory_unavailable', homeRegion: 'cn' },
    '暂时无法核对服务区域，请稍后重试。',
  ],
  [{ code: 'constructor' }, null],
  [null, null],
])('a website that answers %j is explained: %s', (answer, message) => {
  expect(serviceErrorMessage(answer)).toBe(message);
});
