/**
 * A part of a PDF may be packed several times, so that a few hundred bytes unfold to more than any machine has. The
 * reader is refused what is beyond this: the rest of the part is missing then, and all others are there.
 */
const MAX_BYTES = 256 * 1024 * 1024;

function refuse(): never {
  throw new RangeError("This part of the PDF is too large.");
}

// Where the reader unpacks by itself, it doubles its memory again and again.
globalThis.Uint8Array = new Proxy(Uint8Array, {
  construct(target, given, asked) {
    if (typeof given[0] === "number" && given[0] > MAX_BYTES) refuse();
    return Reflect.construct(target, given, asked);
  },
});

/** Each can unfold to a thousand times as much, all of which the browser keeps until somebody takes it. */
const PIECE_BYTES = 16 * 1024;

// Where the browser unpacks for it, it collects all pieces.
globalThis.DecompressionStream = new Proxy(DecompressionStream, {
  construct(target, given) {
    const unpacking = Reflect.construct(target, given) as DecompressionStream;
    const writer = unpacking.writable.getWriter();
    let total = 0;
    const limit = new TransformStream<Uint8Array, Uint8Array>({
      transform(piece, controller) {
        total += piece.length;
        if (total > MAX_BYTES) refuse();
        controller.enqueue(piece);
      },
    });
    const writable = new WritableStream<Uint8Array<ArrayBuffer>>({
      async write(bytes) {
        for (let from = 0; from < bytes.length; from += PIECE_BYTES) {
          await writer.write(bytes.subarray(from, from + PIECE_BYTES));
        }
      },
      close: () => writer.close(),
      abort: (reason) => writer.abort(reason),
    });
    return { writable, readable: unpacking.readable.pipeThrough(limit) };
  },
});
