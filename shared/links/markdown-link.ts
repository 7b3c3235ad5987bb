/** A link as Markdown writes it. A parenthesis in the address would end it before its time. */
export function markdownLink(label: string, address: string): string {
  return `[${label}](${address.replaceAll("(", "%28").replaceAll(")", "%29")})`;
}
