const KIB = 1024;
const MIB = 1024 * 1024;

/** A number of bytes as the file viewers write it: "512 B", "1.5 KiB", "256.0 MiB". */
export function formatBytes(count: number): string {
  if (count < KIB) return `${count} B`;
  return count < MIB ? `${tenths(count / KIB)} KiB` : `${tenths(count / MIB)} MiB`;
}

/** Rounds halves up: `toFixed` would go by the nearest binary fraction. */
function tenths(value: number): string {
  return (Math.round(value * 10) / 10).toFixed(1);
}
