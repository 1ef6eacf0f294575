/** A piece of what was said, as either protocol writes it. */
export interface ContentPart {
  readonly type?: string;
  readonly text?: string;
  readonly output?: string;
  readonly image_url?: string | { readonly url?: string };
  readonly url?: string;
  readonly detail?: string;
}

export type Content = string | readonly ContentPart[];

export type UserContent = string | readonly (TextPart | ImagePart)[];
type TextPart = { readonly type: 'text'; readonly text: string };
type ImagePart = {
  readonly type: 'image_url';
  readonly image_url: { readonly url: string; readonly detail?: string };
};

/**
 * A part with neither text nor output still adds an empty line, and an image adds its placeholder,
 * so the reader learns that something was there.
 */
export function textOf(content: Content): string {
  if (typeof content === 'string') return content;
  return content.map((part) => (isImage(part) ? '[图片已省略]' : partText(part))).join('\n');
}

/** What a user said: in parts if there are images to see, else as text, which all services take. */
export function userContentOf(
  content: Content,
  { stripImages = false } = {},
): { content: UserContent; hasImages: boolean } {
  // An image without an address does not count. A message whose images all lack one goes out as
  // text, with placeholders.
  const hasImages =
    !stripImages && typeof content !== 'string' && content.some((part) => imageUrlOf(part) !== '');
  // `userPart` returns an empty array for a part with nothing to show, and `flatMap` drops it.
  return { content: hasImages ? content.flatMap(userPart) : textOf(content), hasImages };
}

export function imageUrlOf(part: ContentPart): string {
  if (!isImage(part)) return '';
  const { image_url, url } = part;
  // The address may be `image_url` itself, the `url` inside it, or the part's own `url`, tried in
  // that order.
  return (typeof image_url === 'string' ? image_url : (image_url?.url ?? url)) ?? '';
}

function isImage({ type }: ContentPart): boolean {
  return type === 'input_image' || type === 'image_url';
}

function userPart(part: ContentPart): TextPart | ImagePart | [] {
  if (!isImage(part)) {
    const text = partText(part);
    return text ? { type: 'text', text } : [];
  }
  const { detail } = part;
  const url = imageUrlOf(part);
  // An absent `detail` spreads nothing, so the key is left out instead of being sent as undefined.
  return url ? { type: 'image_url', image_url: { url, ...(detail && { detail }) } } : [];
}

function partText({ text, output }: ContentPart): string {
  return text ?? output ?? '';
}
