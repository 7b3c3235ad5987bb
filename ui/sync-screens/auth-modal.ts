/*
 * Leads somebody through signing in, registering, resetting a password and verifying an address,
 * all in one modal shell. Each step is a function that builds its content, main button, links and
 * focus; show calls it and swaps the result into the shell. Steps lead on to each other through
 * links or after a successful submit, and share only the email address. A submit checks its input
 * first, then calls the account client, and a sign-in or registration saves the session before it
 * tells the caller.
 */
import { isEmail } from "../../shared/account/checks";
import { normalizeEmail, PASSWORD_LENGTH, readResetLink } from "../../shared/account/credentials";
import { buildElement } from "../kit/build-element";
import { createButton, createField } from "../kit/controls";
import { createModalShell, type ModalShellHandle } from "../kit/modal-shell";
import type { AuthSession, AuthSessionStore } from "../records/sync/auth-session";
import type { AccountApiClient } from "../sync/account/account-client";
import { AccountError, type AccountErrorName, isAccountError } from "../sync/account/account-error";
import { createDialogForm, createEmailInput, createPasswordField, type DialogForm } from "./dialog-form";
import "./dialogs.css";

export type AuthModalMode = "login" | "register" | "reset-request" | "reset-consume" | "verify-email-instructions";

export interface AuthModalOptions {
  readonly mode: AuthModalMode;
  readonly deps: {
    readonly client: Pick<
      AccountApiClient,
      "login" | "register" | "requestReset" | "resetPassword" | "requestVerification"
    >;
    readonly session: Pick<AuthSessionStore, "saveSession" | "withSession" | "getSession" | "onChange">;
    /** Begins with the password that was typed. Nobody waits for it, and the sign-in stands if it fails. */
    readonly setUpSharingKey?: (password: string) => Promise<unknown>;
  };
  readonly initialEmail?: string;
  /** Of a link to choose a new password. Without one the link is asked for. */
  readonly resetToken?: string;
  /** Somebody is signed in, maybe for the first time. */
  readonly onSuccess?: (session: AuthSession) => void;
  /**
   * Runs whenever the shell is cancelled, which includes close() on the returned handle and the
   * "Close" button of the verification step. After a registration it can therefore follow
   * onSuccess.
   */
  readonly onCancel?: () => void;
}

/** The server has failed, or never heard of the request. */
const NOTHING_SENT: readonly AccountErrorName[] = [
  "AccountRateLimitError",
  "AccountTransportError",
  "AccountServerError",
  "AccountAnswerError",
];

/** How long one can read that the password is a new one. */
const RESET_DONE_MS = 2000;

/** The way into an account. One dialog that shows one step at a time. */
export function openAuthModal(options: AuthModalOptions): { close(): void } {
  if (!options) throw new TypeError("openAuthModal: options required");
  if (!options.deps?.client || !options.deps.session) {
    throw new TypeError("openAuthModal: deps.client and deps.session required");
  }
  const dialog = new AuthModal(options);
  dialog.show(options.mode);
  return { close: () => dialog.shell.cancel() };
}

interface Step {
  readonly title: string;
  readonly content: readonly HTMLElement[];
  /** The one thing to do, above the links. */
  readonly primary: HTMLElement;
  readonly links: readonly HTMLElement[];
  /**
   * Gets the focus once the step is in the document, so it has to be among the step's own
   * elements.
   */
  readonly focus: HTMLElement;
}

class AuthModal {
  readonly shell: ModalShellHandle;
  /**
   * The address that goes along from step to step. Links store it as typed, while a finished
   * registration or reset stores the normalized form.
   */
  private email: string;
  /**
   * Ends the watch on the session that the verification step begins. Until then it does nothing,
   * so cancelling may call it at any step.
   */
  private stopFollowing = () => {};

  constructor(private readonly options: AuthModalOptions) {
    this.shell = createModalShell({
      testIdPrefix: "auth-modal",
      onCancel: () => {
        this.stopFollowing();
        options.onCancel?.();
      },
    });
    this.shell.card.classList.add("auth-modal-card--growing");
    this.email = options.initialEmail ?? "";
  }

  show(mode: AuthModalMode): void {
    const step = this.steps[mode];
    if (!step) throw new Error(`openAuthModal: unknown mode ${mode}`);
    // Every call builds new inputs. Whoever returns to a step finds the password fields empty and
    // the address filled in from this.email.
    const { title, content, primary, links, focus } = step.call(this);
    const { titleEl, body, footer } = this.shell;
    titleEl.textContent = title;
    body.replaceChildren(...content);
    footer.replaceChildren(
      buildElement(
        "div",
        { class: "sync-dialog-actions" },
        primary,
        links.length > 0 && buildElement("div", { class: "sync-dialog-links" }, links),
      ),
    );
    // Has to come last: an element that is not yet in the document cannot take the focus.
    focus.focus();
  }

  private readonly steps: Readonly<Record<AuthModalMode, (this: AuthModal) => Step>> = {
    login() {
      const email = createEmailInput(this.email);
      const password = createPasswordField("Password", "current-password");
      const form = createDialogForm({
        testId: "auth-modal",
        submitLabel: "Sign in",
        content: [createField("Email", email), password.element],
        onSubmit: async () => {
          const address = readEmail(email, "Enter a valid email address.");
          // Only an empty password is refused here. The least length is checked where a password
          // is chosen, not where an existing one is typed.
          if (password.input.value === "") throw new Error("Enter your password.");
          const { client, session, setUpSharingKey } = this.options.deps;
          // Read before the first await, so that the sharing key gets the very password that
          // signed in, even if the field is changed meanwhile.
          const typed = password.input.value;
          const signedIn = await client.login({ email: address, password: typed });
          // Saved before onSuccess runs, so that the caller finds the session in the store. If
          // saving fails, the dialog stays open and onSuccess is not called.
          await session.saveSession(signedIn);
          // Without setUpSharingKey the whole chain is skipped, catch included. With it, the catch
          // keeps a failure from becoming an unhandled rejection.
          setUpSharingKey?.(typed).catch(() => {});
          this.options.onSuccess?.(signedIn);
          this.shell.close();
        },
      });
      return {
        title: "Sign in",
        ...this.partsOf(form),
        links: [this.link("Create account", "register", email), this.link("Forgot password?", "reset-request", email)],
        focus: this.email === "" ? email : password.input,
      };
    },

    register() {
      const email = createEmailInput(this.email);
      const password = createPasswordField("Password", "new-password", { placeholder: LENGTH_HINT });
      const repeated = createPasswordField("Confirm password", "new-password");
      const form = createDialogForm({
        testId: "auth-modal",
        submitLabel: "Create account",
        content: [createField("Email", email), password.element, repeated.element],
        onSubmit: async () => {
          const address = readEmail(email, "Email address doesn’t look right.");
          const typed = readNewPassword(password.input, repeated.input);
          const { client, session } = this.options.deps;
          const signedIn = await client.register({ email: address, password: typed });
          await session.saveSession(signedIn);
          // The session counts from here on, though the dialog stays open for the verification
          // step.
          this.options.onSuccess?.(signedIn);
          this.email = address;
          // The dialog may have been closed while the server was answering; then there is no step
          // left to show.
          if (!this.shell.isClosed()) this.show("verify-email-instructions");
        },
      });
      return {
        title: "Create your account",
        ...this.partsOf(form),
        links: [this.link("I already have an account", "login", email)],
        focus: email,
      };
    },

    "reset-request"() {
      const email = createEmailInput(this.email);
      const banner = createBanner();
      const form = createDialogForm({
        testId: "auth-modal",
        submitLabel: "Send reset link",
        content: [
          hint("Enter your email and we’ll send you a link to reset your password."),
          createField("Email", email),
          banner,
        ],
        onSubmit: async () => {
          // Takes away the success of an earlier try, which would otherwise stand beside the error
          // of this one.
          banner.hidden = true;
          const address = readEmail(email, "Enter a valid email address.");
          // A 404 with the code "not_found" is swallowed here and leads to the banner below. A 404
          // with an HTML body is thrown on, since it did not come from the account server.
          await this.options.deps.client.requestReset(address).catch((error: unknown) => {
            // All else looks as if it had worked: nobody learns who has an account. But whoever waits for an e-mail that
            // nobody sends stays out.
            if (error instanceof AccountError && NOTHING_SENT.includes(error.name)) throw error;
          });
          show(banner, "If an account exists, we’ve sent a reset email.");
        },
      });
      return {
        title: "Reset your password",
        ...this.partsOf(form),
        links: [this.link("I have the link", "reset-consume", email), this.link("Back to sign in", "login", email)],
        focus: email,
      };
    },

    "reset-consume"() {
      const given = this.options.resetToken;
      const email = createEmailInput(this.email);
      // Holds the given token even when the field is not shown, so the submit reads the link from
      // one place in both cases.
      const link = buildElement("input", {
        type: "text",
        class: "kit-input",
        autocomplete: "off",
        spellcheck: "false",
        value: given,
      });
      const password = createPasswordField("New password", "new-password", { placeholder: LENGTH_HINT });
      const repeated = createPasswordField("Confirm new password", "new-password");
      const banner = createBanner();
      const form = createDialogForm({
        testId: "auth-modal",
        submitLabel: "Reset password",
        content: [
          given === undefined && createField("Link from the email", link),
          createField("Email", email),
          password.element,
          repeated.element,
          banner,
        ],
        onSubmit: async () => {
          const reset = readResetLink(link.value);
          if (!reset) throw new Error("Reset link is missing or invalid.");
          const address = readEmail(email, "Enter a valid email address.");
          const typed = { email: address, password: readNewPassword(password.input, repeated.input) };
          // A token that is unknown and one that is refused get the same message. All other
          // errors, such as a failed connection, pass unchanged.
          await this.options.deps.client.resetPassword(reset.token, typed).catch((error: unknown) => {
            const isOver = isAccountError(error, "AccountNotFoundError") || isAccountError(error, "AccountAuthError");
            throw isOver ? new Error("This reset link is no longer valid. Please request a new one.") : error;
          });
          // The sign-in step then opens with this address filled in and the focus on the password.
          this.email = address;
          show(banner, "Password reset. Please log in.");
          await new Promise((resolve) => setTimeout(resolve, RESET_DONE_MS));
          // Asked only after the pause, since the dialog can be closed while the message is being
          // read.
          if (!this.shell.isClosed()) this.show("login");
        },
      });
      return {
        title: "Choose a new password",
        ...this.partsOf(form),
        links: given === undefined ? [this.link("Back to sign in", "login")] : [],
        focus: given === undefined ? link : this.email === "" ? email : password.input,
      };
    },

    "verify-email-instructions"() {
      const { session } = this.options.deps;
      // Showing this step again replaces the earlier listener; otherwise each visit would add one
      // more.
      this.stopFollowing();
      // A new password signs this device out, too, and nobody could ask for another e-mail then.
      this.stopFollowing = session.onChange(async () => {
        // A change alone does not cancel: only a missing session does. Whether the shell is closed
        // is asked after the await, because it may have closed in the meantime.
        if (!(await session.getSession()) && !this.shell.isClosed()) this.shell.cancel();
      });
      const recipient = this.email === "" ? "" : ` to ${this.email}`;
      const banner = createBanner();
      const form = createDialogForm({
        testId: "auth-modal",
        submitLabel: "Re-send",
        content: [
          hint(
            `We’ve sent a verification email${recipient}. Click the link in it to verify your address. You are signed in here already.`,
          ),
          banner,
        ],
        onSubmit: async () => {
          banner.hidden = true;
          await session.withSession((token) => this.options.deps.client.requestVerification(token));
          show(banner, "Verification email re-sent.");
        },
      });
      // Here the form's submit button is a side matter: it moves among the links and looks quiet,
      // while "Close" takes the main place and the focus.
      form.submit.classList.replace("kit-button--primary", "kit-button--quiet");
      const close = createButton({ label: "Close", kind: "primary", onClick: () => this.shell.cancel() });
      return {
        title: "Verify your email",
        content: [form.element],
        primary: close,
        links: [form.submit],
        focus: close,
      };
    },
  };

  /**
   * Keeps the submit button apart from the form's element, because show puts the one into the
   * footer and the other into the body.
   */
  private partsOf({ element, submit }: DialogForm): Pick<Step, "content" | "primary"> {
    return { content: [element], primary: submit };
  }

  /** Leads to another step. Passwords never go along. */
  private link(label: string, mode: AuthModalMode, email?: HTMLInputElement): HTMLElement {
    return createButton({
      label,
      kind: "quiet",
      small: true,
      onClick: () => {
        // Read at the click, so an address typed just before goes along, even an incomplete one.
        // Without a field the remembered address stays as it is.
        if (email) this.email = email.value;
        this.show(mode);
      },
    });
  }
}

/**
 * May stand below the class, because the steps read it only when a dialog is shown, after the
 * module has run.
 */
const LENGTH_HINT = `At least ${PASSWORD_LENGTH.least} characters`;

/**
 * Normalizes before it checks, and returns the normalized address, so that is what reaches the
 * server. The refusal is worded by each step.
 */
function readEmail(input: HTMLInputElement, refusal: string): string {
  const email = normalizeEmail(input.value);
  if (!isEmail(email)) throw new Error(refusal);
  return email;
}

/**
 * The length is checked first: two short entries that also differ are reported as too short. It
 * counts UTF-16 units, so many an emoji counts as two.
 */
function readNewPassword(password: HTMLInputElement, repeated: HTMLInputElement): string {
  if (password.value.length < PASSWORD_LENGTH.least) {
    throw new Error(`Password must be at least ${PASSWORD_LENGTH.least} characters.`);
  }
  if (password.value !== repeated.value) throw new Error("Passwords do not match.");
  return password.value;
}

function hint(text: string): HTMLElement {
  return buildElement("p", { class: "sync-dialog-hint", text });
}

/**
 * Starts hidden and carries success only; refusals are thrown from the submit instead. The status
 * role lets screen readers announce the text.
 */
function createBanner(): HTMLElement {
  return buildElement("p", { class: "kit-notice kit-notice--success", role: "status", hidden: true });
}

function show(banner: HTMLElement, text: string): void {
  banner.textContent = text;
  banner.hidden = false;
}
