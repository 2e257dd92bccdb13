import { runProcess, type ProcessResult } from "../processes";
import { sealingKeyBytes } from "./sealed-text";

/** One call of a program that speaks with the system's keychain. Secrets travel only in `input`. */
export interface KeychainCall {
  command: string;
  args: readonly string[];
  input?: string;
}

/** The way to the master key, step by step. It yields calls and gets their results. */
type KeychainSteps = Generator<KeychainCall, Uint8Array, ProcessResult>;

export interface Keychain {
  /** Reads the master key, and creates it at the first time. Throws `KeychainLocked` when it must not ask the user. */
  masterKey(mayAskUser: boolean): KeychainSteps;
}

/** The keychain is there and waits for the user. */
export class KeychainLocked extends Error {
  constructor() {
    super("系统钥匙串尚未解锁");
  }
}

export async function takeSteps(steps: KeychainSteps, signal: AbortSignal): Promise<Uint8Array> {
  let step = steps.next();
  while (!step.done) {
    const { command, args, input } = step.value;
    const result = await runProcess(command, args, { input, signal });
    // A keychain that lets us wait is most likely asking the user.
    if (result.interruption) throw new KeychainLocked();
    step = steps.next(result);
  }
  return step.value;
}

export function masterKeyFrom(base64: string): Uint8Array {
  const key = Buffer.from(base64, "base64");
  if (key.length !== sealingKeyBytes) throw new Error("系统钥匙串中的 Riziro 密钥已损坏");
  return key;
}
