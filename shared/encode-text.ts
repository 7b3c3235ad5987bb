const ASCII = /^[\0-\x7f]*$/;

/**
 * The bytes of a text in UTF-8. For a large text this holds up the window far less than the encoder's own `encode`,
 * which doesn't know beforehand how many there will be.
 */
export function encodeText(text: string): Uint8Array<ArrayBuffer> {
  const encoder = new TextEncoder();
  if (!ASCII.test(text)) return encoder.encode(text);
  const bytes = new Uint8Array(text.length);
  encoder.encodeInto(text, bytes);
  return bytes;
}
