/**
 * What somebody reads when a website refuses because data belongs to another region; null for every
 * other answer or error. The person decides what to do next: nothing is sent to the other region.
 */
export function serviceErrorMessage(answer: unknown): string | null {
  const { code, homeRegion } = Object(answer);
  const region = code === 'wrong_region' && regionNames.get(homeRegion);
  return region ? `这份数据属于${region}，请切换到该区域后重试。` : (messages.get(code) ?? null);
}

const regionNames = new Map<unknown, string>([
  ['global', '全球服务区'],
  ['cn', '中国大陆服务区'],
]);

const messages = new Map<unknown, string>([
  ['wrong_region', '这份数据属于另一个服务区域，请切换到对应区域后重试。'],
  ['resource_region_unknown', '尚未确认这份数据的服务区域，暂不能执行该操作。'],
  ['resource_region_conflict', '这份数据的服务区域记录不一致，暂不能执行该操作。'],
  ['region_directory_unavailable', '暂时无法核对服务区域，请稍后重试。'],
  ['REGIONAL_IDENTITY_UNAVAILABLE', '大陆服务区尚未开放账号登录，请使用全球服务区。'],
]);
