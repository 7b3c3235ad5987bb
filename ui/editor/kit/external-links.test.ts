// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import { getSettings, updateSettings } from "../../vault/settings/settings";
import { ACTIVE_VAULT_KEY } from "../../vault/startup/device-keys";
import { getExternalLinkDecision, openExternalLink, setExternalLinkDecision } from "./external-links";

// Decisions live in the settings and in local storage, and a dialog lives in the body. All three
// outlast a test, and a decision left behind would keep the next one from being asked.
afterEach(() => {
  updateSettings({ externalLinks: { allowedProtocols: [], blockedProtocols: [] } });
  localStorage.clear();
  document.body.replaceChildren();
});

/**
 * Answers the dialog by the text of a button. It always ticks the first choice before it clicks,
 * even for "Not now", so that a test can show that a ticked choice isn't kept when one cancels.
 */
async function answer(label: string): Promise<void> {
  // The dialog appears some time after the link was opened. The failing `expect` makes `waitFor`
  // try again until the button is there.
  const button = await vi.waitFor(() => {
    const found = [...document.querySelectorAll("button")].find((item) => item.textContent === label);
    expect(found).toBeDefined();
    return found!;
  });
  const save = [...document.querySelectorAll<HTMLButtonElement>('[role="dialog"] button')].at(-1)!;
  const choices = [...document.querySelectorAll<HTMLInputElement>("input")];
  // The last button of the dialog is disabled at first, and there are exactly two choices, neither
  // of them ticked.
  expect([save.disabled, ...choices.map(({ checked }) => checked)]).toEqual([true, false, false]);
  choices[0]!.click();
  button.click();
}

it("asks once about links of a kind, and remembers the answer", async () => {
  const open = vi.fn();
  // Both links are opened before anyone answers, and their schemes differ only in case. One answer
  // has to settle both, or `Promise.all` would never finish.
  const links = ["zotero://a", "Zotero://b"].map((link) => openExternalLink(link, { open }));
  await answer("Save choice");
  expect(await Promise.all(links)).toEqual([
    { status: "opened", scheme: "zotero" },
    { status: "opened", scheme: "zotero" },
  ]);
  expect(getSettings().externalLinks.allowedProtocols).toEqual(["zotero"]);
  // Blocking also takes the scheme out of the allowed list, so it is never in both.
  setExternalLinkDecision("zotero", "block");
  expect(getSettings().externalLinks).toEqual({ allowedProtocols: [], blockedProtocols: ["zotero"] });
  expect(await openExternalLink("zotero://c", { open })).toEqual({ status: "blocked", scheme: "zotero" });
  // The two calls are those of the first two links; the blocked one adds none.
  expect(open).toHaveBeenCalledTimes(2);
});

it("asks again when nobody chose, and says when a link could not be opened", async () => {
  // The rejection must come back as the status "failed" and not as an error of `openExternalLink`.
  const open = vi.fn(async () => {
    throw new Error("No program opens it.");
  });
  const first = openExternalLink("codex://a", { open });
  await answer("Not now");
  expect(await first).toEqual({ status: "cancelled", scheme: "codex" });
  expect(getExternalLinkDecision("codex")).toBe("ask");
  setExternalLinkDecision("codex", "allow");
  expect(await openExternalLink("codex://a", { open })).toEqual({ status: "failed", scheme: "codex" });
});

it("asks about what the vault itself allows, until it was allowed here", async () => {
  // Only the settings are written here, not the decision kept on this device. That is enough to
  // block "smb", but "ssh" still leads to a question.
  updateSettings({ externalLinks: { allowedProtocols: ["ssh"], blockedProtocols: ["smb"] } });
  const open = vi.fn();
  const asked = openExternalLink("ssh://host", { open });
  await answer("Not now");
  expect(await asked).toEqual({ status: "cancelled", scheme: "ssh" });
  expect(getExternalLinkDecision("smb")).toBe("block");
  setExternalLinkDecision("ssh", "allow");
  expect(await openExternalLink("ssh://host", { open })).toEqual({ status: "opened", scheme: "ssh" });
  // With another vault active, "ssh" is asked about again although the settings still list it: the
  // permission counts only for the vault it was given in.
  localStorage.setItem(ACTIVE_VAULT_KEY, "another");
  expect(getExternalLinkDecision("ssh")).toBe("ask");
  expect(open).toHaveBeenCalledOnce();
});

it("never opens what could run code, whatever is stored", async () => {
  expect(setExternalLinkDecision("javascript", "allow")).toBe(false);
  // Writes to the settings directly, past the refusal of `setExternalLinkDecision`, to show that
  // opening checks the scheme itself. No dialog is answered, so a question would leave this test
  // hanging.
  updateSettings({ externalLinks: { allowedProtocols: ["javascript"] } });
  const open = vi.fn();
  expect(await openExternalLink("javascript:alert(1)", { open })).toMatchObject({ status: "blocked" });
  expect(open).not.toHaveBeenCalled();
});

it("opens a web address without a question", async () => {
  // With "noopener" `window.open` returns null even when it succeeds, so null must still count as
  // opened.
  const opened = vi.spyOn(window, "open").mockReturnValue(null);
  expect(await openExternalLink("https://example.com/a")).toEqual({ status: "opened", scheme: "https" });
  expect(opened).toHaveBeenCalledWith("https://example.com/a", "_blank", "noopener");
});
