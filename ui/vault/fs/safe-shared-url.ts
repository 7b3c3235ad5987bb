const SCHEMES = new Set(["http:", "https:", "mailto:"]);

/** An address that content of a shared folder may lead to, or null: others would start programs or open files. */
export function safeSharedUrl(address: string): string | null {
  if (!URL.canParse(address)) return null;
  const { protocol, username, password, href } = new URL(address);
  // What stands before an "@" only pretends to be the place that the link leads to.
  return SCHEMES.has(protocol) && username === "" && password === "" ? href : null;
}
