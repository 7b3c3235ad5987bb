import type { Check } from "./checks";

export interface AccountCall<Path extends string = string, Body = unknown, Answer = unknown> {
  readonly method: "GET" | "POST" | "PUT" | "PATCH" | "DELETE";
  /** Parts that begin with a colon stand for ids. */
  readonly path: Path;
  /** Null where none is sent. */
  readonly body: Check<Body> | null;
  /** Null where none comes back. */
  readonly answer: Check<Answer> | null;
}

export function call<Path extends string, Body = null, Answer = null>(
  method: AccountCall["method"],
  path: Path,
  { body = null, answer = null }: { readonly body?: Check<Body> | null; readonly answer?: Check<Answer> | null } = {},
): AccountCall<Path, Body, Answer> {
  return { method, path, body, answer };
}
