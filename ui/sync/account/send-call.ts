/*
 * Looks up a call of the account server by its name, sends it through the requester and returns
 * the answer typed for that name. The one table gives the types of ids, body and answer to the
 * compiler, and the method, path and check to the running code.
 */
import { ACCOUNT_CALLS, type AccountCallName, accountPath, type PathIds } from "../../../shared/account/calls";
import type { AccountCall } from "../../../shared/account/define-call";
import { AccountError } from "./account-error";
import type { HttpRequester } from "./http-requester";

type Calls = typeof ACCOUNT_CALLS;
type PartsOf<Name extends AccountCallName> =
  Calls[Name] extends AccountCall<infer Path, infer Body, infer Answer>
    ? { readonly ids: Readonly<Record<PathIds<Path>, string>>; readonly body: Body; readonly answer: Answer }
    : never;

export type CallAnswer<Name extends AccountCallName> = PartsOf<Name>["answer"];

export interface CallInput<Name extends AccountCallName> {
  readonly token?: string;
  readonly ids?: PartsOf<Name>["ids"];
  /** What has no value is left out. */
  readonly query?: Readonly<Record<string, string | number | null | undefined>>;
  readonly body?: PartsOf<Name>["body"];
  readonly signal?: AbortSignal | undefined;
}

/** Calls the account server, and gives nothing that doesn't pass the check of its answer. */
export async function sendCall<Name extends AccountCallName>(
  http: Pick<HttpRequester, "request">,
  name: Name,
  { token, ids, query, body, signal }: CallInput<Name>,
): Promise<CallAnswer<Name>> {
  const { method, path, answer: check }: AccountCall = ACCOUNT_CALLS[name];
  const answer = await http.request(method, accountPath(path, ids ?? {}, query), { token, body, signal });
  // An empty answer arrives here as undefined and is put to the check like any other.
  if (check && !check(answer)) throw new AccountError("AccountAnswerError", "invalid_answer");
  // A call without a check gives null whatever the server sent, so an answer that is to be used
  // needs a check in the table.
  return (check ? answer : null) as CallAnswer<Name>;
}
