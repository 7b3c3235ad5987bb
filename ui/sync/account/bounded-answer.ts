/**
 * The same answer, whose body fails once it is longer than that. Nothing that the server says of its length counts: a
 * packed one may be a thousand times as long.
 */
export function boundedAnswer(response: Response, maxBytes: number): Response {
  const { body, status, headers } = response;
  if (!body) return response;
  let read = 0;
  const counted = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, controller) {
      read += chunk.length;
      if (read > maxBytes) controller.error(new AnswerTooLongError());
      else controller.enqueue(chunk);
    },
  });
  return new Response(body.pipeThrough(counted), { status, headers });
}

export class AnswerTooLongError extends Error {
  override readonly name = "AnswerTooLongError";

  constructor() {
    super("The server’s answer is too long.");
  }
}
