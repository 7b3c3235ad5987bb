const BLOCK_LENGTH = 64 * 1024;

/** A long text in parts of whole lines, for work that others shouldn't have to wait for. */
export function* blocksOfLines(text: string): Generator<string, void, void> {
  for (let from = 0; from < text.length; ) {
    const lineFeed = text.indexOf("\n", from + BLOCK_LENGTH);
    const to = lineFeed < 0 ? text.length : lineFeed + 1;
    yield text.slice(from, to);
    from = to;
  }
}
