import { createCipheriv, createDecipheriv, createHash } from "node:crypto";

const TAG_LENGTH = 16;

/** Works the same as the platform's, but has the result before anything else can happen. */
const atOnce = {
  digest: async (_: string, bytes: Uint8Array) => toArrayBuffer(createHash("sha256").update(bytes).digest()),
  importKey: async (_: string, key: Uint8Array) => key,
  encrypt: async ({ iv, additionalData }: AesGcmParams, key: Uint8Array, plain: Uint8Array) => {
    const cipher = createCipheriv("aes-256-gcm", key, iv as Uint8Array);
    if (additionalData) cipher.setAAD(additionalData as Uint8Array);
    return toArrayBuffer(Buffer.concat([cipher.update(plain), cipher.final(), cipher.getAuthTag()]));
  },
  decrypt: async ({ iv, additionalData }: AesGcmParams, key: Uint8Array, sealed: Uint8Array) => {
    const decipher = createDecipheriv("aes-256-gcm", key, iv as Uint8Array);
    if (additionalData) decipher.setAAD(additionalData as Uint8Array);
    decipher.setAuthTag(sealed.subarray(-TAG_LENGTH));
    return toArrayBuffer(Buffer.concat([decipher.update(sealed.subarray(0, -TAG_LENGTH)), decipher.final()]));
  },
};

function toArrayBuffer(bytes: Buffer): ArrayBuffer {
  return new Uint8Array(bytes).buffer;
}

/**
 * Runs the work while nothing depends on the machine's other threads or on how fast it is: cryptography answers at
 * once, nothing is packed, and no work ever takes so long that it has to rest.
 */
export async function onStillPlatform<T>(work: () => Promise<T>): Promise<T> {
  const restore = [
    replace(globalThis.crypto, "subtle", atOnce),
    replace(globalThis, "CompressionStream", undefined),
    replace(globalThis.performance, "now", () => 0),
  ];
  try {
    return await work();
  } finally {
    for (const put of restore) put();
  }
}

function replace(object: object, name: string, value: unknown): () => void {
  const own = Object.getOwnPropertyDescriptor(object, name);
  Object.defineProperty(object, name, { value, configurable: true, writable: true });
  return () => {
    if (own) Object.defineProperty(object, name, own);
    else delete (object as Record<string, unknown>)[name];
  };
}
