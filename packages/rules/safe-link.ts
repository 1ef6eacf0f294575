/** Whether an address may become a link: any other scheme could run code or open local files. */
export function isWebLink(address: string): boolean {
  return /^https?:\/\//i.test(address);
}
