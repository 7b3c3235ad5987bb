/** The value within two bounds. Where they leave no room, the lower one holds. */
export function clamp(value: number, least: number, most: number): number {
  return Math.max(least, Math.min(value, most));
}
