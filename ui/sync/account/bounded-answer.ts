/**
 * What an answer says, which fails once it is longer than that. Nothing that the server says of its length counts: a
 * packed one may be a thousand times as long. Its status stays behind: browsers give a body also to a 204, and let
 * nobody else make such an answer.
 */
export function boundedAnswer(response: Response, maxBytes: number): Response {
  const { body, headers } = response;
  if (!body) return response;
  let read = 0;
  const counted = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, controller) {
      read += chunk.length;
      if (read > maxBytes) controller.error(new AnswerTooLongError());
      else controller.enqueue(chunk);
    },
  });
  return new Response(body.pipeThrough(counted), { headers });
}

export class AnswerTooLongError extends Error {
  override readonly name = "AnswerTooLongError";

  constructor() {
    super("The server’s answer is too long.");
  }
}
