/** A fingerprint as people read it to each other: short groups, and enough of them that nobody can make a lookalike. */
export function securityCode(fingerprint: string): string {
  return (fingerprint.slice(0, 32).toUpperCase().match(/.{4}/g) ?? []).join(" ");
}
