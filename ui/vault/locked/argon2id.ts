/*
 * Derives a raw key of PASSWORD_KEY_BYTES bytes from a password, its salt and its cost parameters.
 */
import { argon2id } from "hash-wasm";
import { PASSWORD_KEY_BYTES, type PasswordDerivation } from "../../records/locked-notes/password-derivation";

export function argon2idKey({ password, salt, params }: PasswordDerivation): Promise<Uint8Array> {
  // The library counts memory in KiB, so 64 MiB are passed as 65536.
  return argon2id({
    // Keyboards of different systems put accented letters together differently.
    password: password.normalize("NFC"),
    salt,
    memorySize: params.memMiB * 1024,
    iterations: params.iters,
    parallelism: params.parallelism,
    hashLength: PASSWORD_KEY_BYTES,
    outputType: "binary",
  });
}
