import { messageOf } from "../../../shared/error-message";
import {
  isPermanentlyBlockedScheme,
  isWebScheme,
  readOpeningScheme,
  readSchemeName,
} from "../../../shared/links/link-schemes";
import { harmlessMailLink } from "../../../shared/links/mail-links";
import { buildElement } from "../../kit/build-element";
import { showConfirmDialog } from "../../kit/dialogs";
import { showToast } from "../../kit/toast";
import { getWorkspaceScope } from "../../vault/data-layer/workspace-scope";
import { getSettings, updateSettings } from "../../vault/settings/settings";
import { ALLOWED_LINKS_KEY_PREFIX, readDeviceKey, writeDeviceKey } from "../../vault/startup/device-keys";
import { activeVaultKey } from "../../vault/startup/page-vault";
import "./external-links.css";

/** What a person decided about links of one scheme. */
export type ExternalLinkDecision = "allow" | "block" | "ask";

export type ExternalLinkResult =
  | { readonly status: "invalid" | "blocked" }
  | { readonly status: "blocked" | "cancelled" | "opened" | "failed"; readonly scheme: string };

/** Hands a link to another program. A failed attempt throws. */
export type OpenLink = (link: string) => unknown;

const prompts = new Map<string, Promise<ExternalLinkDecision>>();
/** The window itself opens web links only, so the host takes the others. */
const openOutside: OpenLink = (link) =>
  globalThis.quimbelNative ? globalThis.quimbelNative.openLink(link) : window.open(link, "_blank", "noopener");

export function getExternalLinkDecision(linkOrScheme: string): ExternalLinkDecision {
  const scheme = readSchemeName(linkOrScheme);
  const { allowed, blocked } = listLinkSchemes();
  if (!scheme || isPermanentlyBlockedScheme(scheme) || blocked.includes(scheme)) return "block";
  return allowed.includes(scheme) ? "allow" : "ask";
}

/**
 * What was decided about schemes. The settings go with the vault, which may come from a stranger: it can block a scheme,
 * but what it allows is `unconfirmed`, and asked about, until somebody has allowed it on this device.
 */
export function listLinkSchemes() {
  const { allowedProtocols, blockedProtocols } = getSettings().externalLinks;
  const confirmed = readConfirmed();
  return {
    allowed: allowedProtocols.filter((scheme) => confirmed.includes(scheme)),
    unconfirmed: allowedProtocols.filter((scheme) => !confirmed.includes(scheme)),
    blocked: blockedProtocols,
  };
}

/** Stores what to do with a scheme's links from now on; "ask" forgets it. False when that can't be stored. */
export function setExternalLinkDecision(linkOrScheme: string, decision: ExternalLinkDecision): boolean {
  const scheme = readSchemeName(linkOrScheme);
  if (!scheme || isPermanentlyBlockedScheme(scheme) || !["allow", "block", "ask"].includes(decision)) return false;
  const { allowedProtocols, blockedProtocols } = getSettings().externalLinks;
  const list = (names: readonly string[], holdsIt: boolean) =>
    [...names.filter((name) => name !== scheme), ...(holdsIt ? [scheme] : [])].sort();
  writeDeviceKey(localStorage, confirmedKey(), list(readConfirmed(), decision === "allow").join(" "));
  updateSettings({
    externalLinks: {
      allowedProtocols: list(allowedProtocols, decision === "allow"),
      blockedProtocols: list(blockedProtocols, decision === "block"),
    },
  });
  return true;
}

function readConfirmed(): readonly string[] {
  return (readDeviceKey(localStorage, confirmedKey()) ?? "").split(" ").filter((scheme) => scheme !== "");
}

function confirmedKey(): string {
  return ALLOWED_LINKS_KEY_PREFIX + activeVaultKey();
}

/** Asks about a scheme, once for all links of it that are pressed meanwhile. */
export function promptExternalLinkDecision(scheme: string, link: string): Promise<ExternalLinkDecision> {
  let prompt = prompts.get(scheme);
  if (!prompt) {
    prompt = askPerson(scheme, link).finally(() => prompts.delete(scheme));
    prompts.set(scheme, prompt);
  }
  return prompt;
}

async function askPerson(scheme: string, link: string): Promise<ExternalLinkDecision> {
  const body = buildExternalLinkPromptBody(scheme, link);
  const confirmed = await showConfirmDialog({
    heading: `Open ${scheme} link?`,
    message: "This link will be handed to another application.",
    bodyNode: body,
    confirmText: "Save choice",
    confirmDisabled: true,
    cancelText: "Not now",
    careful: true,
    width: 520,
  });
  const decision = body.querySelector<HTMLInputElement>("input:checked")?.value;
  if (!confirmed || (decision !== "allow" && decision !== "block")) return "ask";
  setExternalLinkDecision(scheme, decision);
  return decision;
}

export function buildExternalLinkPromptBody(scheme: string, link: string): HTMLElement {
  // Neither is chosen beforehand: whoever presses on has decided nothing.
  const choice = (value: string, label: string) =>
    buildElement(
      "label",
      { class: "kit-check" },
      buildElement("input", { type: "radio", name: `external-protocol-${scheme}`, value }),
      label,
    );
  return buildElement(
    "div",
    {
      class: "external-protocol-prompt",
      onChange: ({ currentTarget }) => {
        const dialog = (currentTarget as Element).closest("[data-quimbel-dialog]");
        const confirm = [...(dialog?.querySelectorAll("button") ?? [])].at(-1);
        if (confirm) confirm.disabled = false;
      },
    },
    buildElement("code", { class: "external-protocol-prompt-link", text: link }),
    buildElement("p", {
      text: `Choose whether ${scheme}:// links may open an app on your device. Allowing them counts on this device only; blocking them syncs with this vault.`,
    }),
    buildElement(
      "div",
      { class: "external-protocol-prompt-choices", role: "radiogroup", "aria-label": `${scheme} protocol policy` },
      choice("allow", `Always allow ${scheme}:// links`),
      choice("block", `Always block ${scheme}:// links`),
    ),
  );
}

/** Opens a web address, or a link to another program if the person allows its scheme, and says what became of it. */
export async function openExternalLink(
  link: string,
  { open = openOutside }: { readonly open?: OpenLink } = {},
): Promise<ExternalLinkResult> {
  const address = harmlessMailLink(link.trim());
  const scheme = readOpeningScheme(address);
  if (!scheme) return { status: "invalid" };
  // The browser of the system is no program that one has to decide about.
  if (isWebScheme(scheme)) {
    window.open(address, "_blank", "noopener");
    return { status: "opened", scheme };
  }
  if (getWorkspaceScope().context.kind !== "personal") return { status: "blocked" };
  let decision = getExternalLinkDecision(scheme);
  if (decision === "block") {
    if (!isPermanentlyBlockedScheme(scheme)) {
      showToast({
        message: `${scheme}:// links are blocked. You can change this in Settings → General → Links to other apps.`,
      });
    }
    return { status: "blocked", scheme };
  }
  if (decision === "ask") decision = await promptExternalLinkDecision(scheme, address);
  if (decision !== "allow") return { status: decision === "block" ? "blocked" : "cancelled", scheme };
  try {
    await open(address);
    return { status: "opened", scheme };
  } catch (error) {
    const reason = messageOf(error);
    showToast({ message: `Could not open the ${scheme} link: ${reason}` });
    return { status: "failed", scheme };
  }
}
