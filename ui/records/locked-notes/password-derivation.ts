/** What one guess of a password costs: the memory it fills, and how often. */
export interface Argon2idParameters {
  readonly memMiB: number;
  readonly iters: number;
  readonly parallelism: number;
}

/** Half a second on an ordinary machine, and more memory than a graphics card has for each of many guesses. */
export const ARGON2ID_DEFAULTS: Argon2idParameters = { memMiB: 64, iters: 3, parallelism: 1 };

export const PASSWORD_SALT_BYTES = 16;
export const PASSWORD_KEY_BYTES = 32;

/** Stored parameters come from files: none may ask for more than a machine has, or for as good as nothing. */
const BOUNDS = { memMiB: [8, 1024], iters: [1, 64], parallelism: [1, 16] } as const;

export function isArgon2idParameters(value: unknown): value is Argon2idParameters {
  if (typeof value !== "object" || value === null) return false;
  return Object.entries(BOUNDS).every(([name, [least, most]]) => {
    const number = (value as Readonly<Record<string, unknown>>)[name];
    return Number.isInteger(number) && (number as number) >= least && (number as number) <= most;
  });
}

/** How long a guess takes, as numbers that can be compared and added. */
export function passwordWork({ memMiB, iters }: Argon2idParameters): number {
  return memMiB * iters;
}

/** A server that asks for less work than we do could try passwords of its own quickly. */
export function isEnoughPasswordWork(value: unknown): value is Argon2idParameters {
  return (
    isArgon2idParameters(value) && value.memMiB >= ARGON2ID_DEFAULTS.memMiB && value.iters >= ARGON2ID_DEFAULTS.iters
  );
}

export interface PasswordDerivation {
  readonly password: string;
  readonly salt: Uint8Array;
  readonly params: Argon2idParameters;
}

/** Makes a key of a password. */
export type DerivePasswordKey = (request: PasswordDerivation) => Promise<Uint8Array>;
