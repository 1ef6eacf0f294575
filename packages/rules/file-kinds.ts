/** Whether a file begins as every PDF does. */
export function isPdf(bytes: Uint8Array): boolean {
  return [0x25, 0x50, 0x44, 0x46, 0x2d].every((byte, index) => bytes[index] === byte); // %PDF-
}

/** The media types of Office packages by kind, which is also the extension of their files. */
export const officeMediaTypes = {
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  pptx: 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
} as const;

export function officeMediaTypeForKind(kind: string): string | null {
  return Object.hasOwn(officeMediaTypes, kind)
    ? officeMediaTypes[kind as keyof typeof officeMediaTypes]
    : null;
}
