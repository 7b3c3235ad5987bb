/** A text without its percent signs. One with a percent sign that stands for nothing stays as it is. */
export function decodeReadable(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
