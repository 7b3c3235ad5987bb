import { encodeText } from "../encode-text";
import { isPlainObject } from "../json/values";
import { ACCOUNT_LIMITS } from "./limits";
import { isShareClientFrame } from "./share-frames";
import { isCapabilities, isVaultClientFrame } from "./vault-frames";

/** Why a frame isn't sent. The server would end the connection over it. */
export type WireLimitReason =
  /** It is no frame at all. */
  | "message-too-large"
  | "frame-too-large"
  | "subscription-too-large"
  | "blob-control-too-large"
  /** A member is missing, too long, or of a kind that the server doesn't take. */
  | "field-too-large";

export type EncodedFrame =
  | { readonly ok: true; readonly bytes: Uint8Array<ArrayBuffer> }
  | { readonly ok: false; readonly reason: WireLimitReason };

/** The message of a frame that the server takes. Nothing is ever shortened: the caller decides about what doesn't fit. */
export function encodeClientFrame(frame: unknown): EncodedFrame {
  if (!isPlainObject(frame)) return refused("message-too-large");
  const bytes = encodeText(JSON.stringify(frame));
  if (bytes.length > ACCOUNT_LIMITS.maxFrameBytes) return refused("frame-too-large");
  const { type, capabilities } = frame;
  if (capabilities !== undefined && !isCapabilities(capabilities)) return refused("field-too-large");
  if (type === "file-sync-subscribe") {
    const entries = countMembers(frame["known"]) + countMembers(frame["suppressed"]);
    if (bytes.length > ACCOUNT_LIMITS.maxSubscribeFrameBytes || entries > ACCOUNT_LIMITS.maxSubscribeEntries) {
      return refused("subscription-too-large");
    }
  }
  if (typeof type === "string" && isOfBlobs(type) && bytes.length > ACCOUNT_LIMITS.maxBlobControlBytes) {
    return refused("blob-control-too-large");
  }
  return isVaultClientFrame(frame) || isShareClientFrame(frame) ? { ok: true, bytes } : refused("field-too-large");
}

function isOfBlobs(type: string): boolean {
  return type === "blob-upload-request" || type === "blob-download-request";
}

function countMembers(value: unknown): number {
  return isPlainObject(value) ? Object.keys(value).length : 0;
}

function refused(reason: WireLimitReason): { readonly ok: false; readonly reason: WireLimitReason } {
  return { ok: false, reason };
}
