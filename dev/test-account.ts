/*
 * Gives tests people with accounts whose devices talk to a server core in the same process. A
 * device has its own secret and state stores, with a client, a session and a sharing manager built
 * on them. Calls go from the client through a requester that finds the server's handler, passes
 * body and answer through JSON and turns a CallError into the error that a client makes of an
 * answer. Verifying comes after creating, since it reads a mail that the core has kept.
 */
import { sha256 } from "@noble/hashes/sha2.js";
import { utf8ToBytes } from "@noble/hashes/utils.js";
import { CallError } from "../server/call-error";
import type { CallRequest } from "../server/http/call-request";
import { createCallHandlers, findCall } from "../server/http/calls";
import type { TestCore } from "../server/test-core";
import { ACCOUNT_CALLS } from "../shared/account/calls";
import { MemorySecretStore } from "../ui/platform/secrets/memory-secret-store";
import type { DerivePasswordKey } from "../ui/records/locked-notes/password-derivation";
import { AccountApiClient } from "../ui/sync/account/account-client";
import { errorOfAnswer } from "../ui/sync/account/account-error";
import { DeviceSessionStore } from "../ui/sync/account/auth-session-store";
import type { HttpRequester } from "../ui/sync/account/http-requester";
import { establishWorkspaceFolder } from "../ui/sync/runner/workspace-folder";
import { MemorySyncStateStore } from "../ui/sync/safety/memory-state-store";
import { createCryptoPrimitives } from "../ui/sync/share/crypto-primitives";
import { RecipientSharingManager } from "../ui/sync/share/recipient-sharing-manager";
import { generateSharingKeyBundle, unlockSharingKeyBundle } from "../ui/sync/share/sharing-key-bundle";

/** As good as the real one for telling passwords apart, and a thousand times quicker. */
const derive: DerivePasswordKey = async ({ password, salt }) => sha256(utf8ToBytes(password + salt.join()));
/**
 * Key bundles take the same quick derivation as the sign-in, so neither making nor unlocking one
 * runs the real Argon2id.
 */
const primitives = createCryptoPrimitives({ argon2id: derive });

export const TEST_ACCOUNT_PASSWORD = "slow brown kettle";

/** A device of somebody who has an account at a server in this process. */
export class TestAccount {
  readonly secrets = new MemorySecretStore();
  readonly state = new MemorySyncStateStore();
  readonly client: AccountApiClient;
  readonly session: DeviceSessionStore;
  readonly manager: RecipientSharingManager;

  private constructor(
    private readonly core: TestCore,
    readonly email: string,
  ) {
    // Reads the core's time at each call, so client and session follow when a test changes it.
    const now = () => core.fate.now;
    this.client = new AccountApiClient({ http: requesterOf(core), derive, now });
    this.session = new DeviceSessionStore({
      secrets: this.secrets,
      client: this.client,
      now,
      // Takes no lock: the work starts at once, even while other work on the session is under way.
      lock: (_, work) => work(),
    });
    // The spread hands over the fields that are set by now, so the client and the session must be
    // assigned before this.
    this.manager = new RecipientSharingManager({
      ...this,
      establishFolder: establishWorkspaceFolder,
      // The primitives come after the options, so they win over any that the caller passes.
      generate: (password, options) => generateSharingKeyBundle(password, { ...options, primitives }),
      unlock: (bundle, password) => unlockSharingKeyBundle(bundle, password, primitives),
    });
  }

  static async create(core: TestCore, name: string): Promise<TestAccount> {
    const account = new TestAccount(core, `${name}@example.org`);
    const { email, client } = account;
    await account.session.saveSession(await client.register({ email, password: TEST_ACCOUNT_PASSWORD }));
    return account;
  }

  /** Another device of the same person. */
  async another(): Promise<TestAccount> {
    const other = new TestAccount(this.core, this.email);
    const { client, email } = other;
    // The new device starts with empty stores and shares only the core and the address with the
    // first, so it has to log in for a session of its own.
    await other.session.saveSession(await client.login({ email, password: TEST_ACCOUNT_PASSWORD }));
    return other;
  }

  /** Follows the link in the e-mail. */
  verify(): void {
    // Takes the newest mail to this address and throws if there is none. The token runs up to the
    // next white space.
    const { text } = this.core.mails.findLast(({ to }) => to === this.email)!;
    this.core.accounts.verifyEmail(/verify\?token=(\S+)/.exec(text)![1]!);
  }

  /** Makes a call to the server. */
  call<T>(work: (shares: AccountApiClient["shares"], token: string) => Promise<T>): Promise<T> {
    return this.session.withSession((token) => work(this.client.shares, token));
  }
}

/** Brings calls to the server's own handlers, with all checks on the way there and back. */
function requesterOf(core: TestCore): Pick<HttpRequester, "request" | "requestStream" | "address"> {
  const handlers = createCallHandlers(core);
  return {
    address: "https://sync.example.org",
    request: async (method, address, { body, token = "" } = {}) => {
      const [path = "", query] = address.split("?");
      // This stands outside the try, so an address that fits no call fails the test directly and
      // never looks like a server's answer.
      const { name, ids } = findCall(method, path)!;
      // The round trip drops undefined fields and gives the handler a copy, as a real connection
      // would. A call without a body arrives as null.
      const sent: unknown = body === undefined ? null : JSON.parse(JSON.stringify(body));
      const check = ACCOUNT_CALLS[name].body;
      try {
        if (check && !check(sent)) throw new CallError("bad_request", "No server understands this call.");
        const handle = handlers[name] as (request: CallRequest<never>) => unknown;
        // The token is checked when a handler asks who is calling, not before, so calls such as
        // registering can come without one.
        const caller = () => core.accounts.authorise(token);
        const request = { ids, query: new URLSearchParams(query), body: sent, from: "test", caller };
        const answer = await handle(request as unknown as CallRequest<never>);
        // An undefined answer has no JSON text, and parsing it would throw, so it skips the round
        // trip.
        return answer === undefined ? undefined : JSON.parse(JSON.stringify(answer));
      } catch (error) {
        // Only a CallError is an answer. Anything else goes on unchanged, so a bug in a handler
        // shows as itself.
        if (!(error instanceof CallError)) throw error;
        throw errorOfAnswer(error.status, JSON.stringify({ code: error.code, message: error.message }), null);
      }
    },
    requestStream: () => Promise.reject(new Error("This server has no streams.")),
  };
}
