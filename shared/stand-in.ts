/**
 * For development and tests, one local server can stand in for the whole web: what lies at `https://host/path` is
 * asked for at `<origin>/host/path`. Without an origin the address is the real one.
 */
export function outsideAddress(url: string | URL, standIn: string | null): string {
  const real = new URL(url);
  return standIn === null ? real.href : `${standIn}/${real.host}${real.pathname}${real.search}`;
}
