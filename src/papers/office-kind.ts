import { officeMediaTypes } from '#rules/file-kinds';
import { OfficePackage } from './office-reading/package.ts';

/** The kind of an Office document, told from its list of types, the only part that is unpacked. */
export function findOfficeKind(bytes: Uint8Array): keyof typeof officeMediaTypes | null {
  try {
    const types = new OfficePackage(bytes, { limit: 2 ** 22 }).readText('[Content_Types].xml');
    const kinds = ['docx', 'xlsx', 'pptx'] as const;
    return kinds.find((kind) => types.includes(`${officeMediaTypes[kind]}.main+xml`)) ?? null;
  } catch {
    return null; // no package at all, or none that could be read
  }
}
