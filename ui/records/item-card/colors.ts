const HEX_COLOR = /^#[0-9a-f]{6}$/i;

/** Whether a value is a colour as our colour inputs write it: "#rrggbb", in either case. */
export function isHexColor(value: unknown): value is string {
  return typeof value === "string" && HEX_COLOR.test(value);
}

export function hexColorOr(value: unknown, fallback: string): string {
  return isHexColor(value) ? value : fallback;
}
