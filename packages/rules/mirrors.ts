import { isObject } from '#base/is-object';
import type { MessageKey } from '#messages/catalogues';

export const mirrorKeys = ['pypi', 'npm', 'huggingface', 'speech', 'ctan'] as const;
export type MirrorKey = (typeof mirrorKeys)[number];

interface MirrorPreset {
  /** Serves the download source `china`. */
  readonly default: string;
  /** Null where the tool that downloads has it in its own settings. */
  readonly official: string | null;
  readonly options: readonly MirrorOption[];
}

interface MirrorOption {
  readonly id: string;
  readonly url: string;
  readonly labelKey: MessageKey;
}

const tuna = 'https://mirrors.tuna.tsinghua.edu.cn';
const aliyun = 'https://mirrors.aliyun.com';
const ustc = 'https://mirrors.ustc.edu.cn';
const huggingface = 'https://huggingface.co';
const hfmirror = { hfmirror: 'https://hf-mirror.com' };
const texlive = '/CTAN/systems/texlive/tlnet';

export const mirrorPresets: Readonly<Record<MirrorKey, MirrorPreset>> = {
  pypi: createPreset('https://pypi.org/simple', {
    tuna: `${tuna}/pypi/web/simple`,
    aliyun: `${aliyun}/pypi/simple`,
    ustc: `${ustc}/pypi/simple`,
  }),
  npm: createPreset(null, {
    npmmirror: 'https://registry.npmmirror.com',
    tencent: 'https://mirrors.cloud.tencent.com/npm',
  }),
  huggingface: createPreset(huggingface, hfmirror),
  speech: createPreset(huggingface, { modelscope: 'https://www.modelscope.cn', ...hfmirror }),
  ctan: createPreset('https://mirror.ctan.org/systems/texlive/tlnet', {
    tuna: tuna + texlive,
    ustc: ustc + texlive,
    aliyun: aliyun + texlive,
  }),
};

/** Where each kind of download comes from; null is the official source of the tool that downloads. */
export function resolveMirrors(
  downloadSource: unknown,
  customMirrors: unknown,
): Record<MirrorKey, string | null> {
  const custom = validMirrors(customMirrors) ? customMirrors : {};
  const entries = mirrorKeys.map((key) => {
    const value = custom[key]?.trim();
    const preset = downloadSource === 'china' ? mirrorPresets[key].default : null;
    return [key, value ? normalizeMirrorValue(key, value) : preset];
  });
  return Object.fromEntries(entries);
}

/** The address that a custom value stands for; null for the official source. */
export function normalizeMirrorValue(key: MirrorKey, value: string): string | null {
  const address = value.trim();
  if (!address || address === 'official') return null;
  const isIndex = key === 'pypi' || key === 'ctan'; // their whole path counts
  return isIndex ? address : address.replace(/(?<!\/)\/+$/, '');
}

export function validMirrors(value: unknown): value is Partial<Record<MirrorKey, string>> {
  return (
    isObject(value) &&
    Object.entries(value).every(
      ([key, url]) => mirrorKeys.includes(key as MirrorKey) && validMirrorUrl(url),
    )
  );
}

export function validMirrorUrl(value: unknown): boolean {
  if (value === '' || value === 'official') return true;
  // biome-ignore lint/suspicious/noControlCharactersInRegex: an address with a line break would end a line of a tool's settings
  if (typeof value !== 'string' || value.length > 300 || /[\s\x00-\x1f\x7f]/.test(value)) {
    return false;
  }
  const url = URL.parse(value);
  return url?.protocol === 'https:' || (url?.protocol === 'http:' && isThisComputer(url.hostname));
}

function isThisComputer(hostname: string): boolean {
  return ['127.0.0.1', 'localhost', '[::1]'].includes(hostname);
}

/** The first mirror is the default one. */
function createPreset(
  official: string | null,
  mirrors: Readonly<Record<string, string>>,
): MirrorPreset {
  const options = Object.entries({ ...mirrors, official: 'official' }).map(([id, url]) => ({
    id,
    url,
    labelKey: `mirror.${id}` as MessageKey,
  }));
  return { default: options[0]?.url ?? 'official', official, options };
}
