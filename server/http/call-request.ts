import type { ACCOUNT_CALLS, AccountCallName, PathIds } from "../../shared/account/calls";
import type { AccountCall } from "../../shared/account/define-call";
import type { Caller } from "../accounts/accounts";

type Calls = typeof ACCOUNT_CALLS;
type Parts<Name extends AccountCallName> =
  Calls[Name] extends AccountCall<infer Path, infer Body, infer Answer>
    ? { readonly path: Path; readonly body: Body; readonly answer: Answer }
    : never;

export interface CallRequest<Name extends AccountCallName = AccountCallName> {
  readonly ids: Readonly<Record<PathIds<Parts<Name>["path"]>, string>>;
  readonly query: URLSearchParams;
  /** It has passed the call's check. */
  readonly body: Parts<Name>["body"];
  /** Where the call comes from, for counting tries. */
  readonly from: string;
  /** Who is signed in. Refuses everybody else. */
  caller(): Caller;
}

export type Handlers<Names extends AccountCallName = AccountCallName> = {
  readonly [Name in Names]: (
    request: CallRequest<Name>,
  ) => Parts<Name>["answer"] extends null ? void : Parts<Name>["answer"] | Promise<Parts<Name>["answer"]>;
};
