import { buildElement } from "../../kit/build-element";
import { createSettingsRow } from "../../kit/settings/controls";
import { fingerprintOf } from "../../sync/share/seal-for-person";

/** A fingerprint as people read it to each other: short groups, and enough of them that nobody can make a lookalike. */
export function securityCode(fingerprint: string): string {
  return (fingerprint.slice(0, 32).toUpperCase().match(/.{4}/g) ?? []).join(" ");
}

/** The code of a shared folder, by the key that signs its keys: the owner and all members have the same. */
export function folderCode(signer: string): string {
  return securityCode(fingerprintOf(signer));
}

export function codeRow(name: string, description: string, code: string, id: string): HTMLElement {
  return createSettingsRow(name, description, buildElement("code", { class: "share-code", text: code }), {
    id,
    keywords: "fingerprint key",
  });
}
