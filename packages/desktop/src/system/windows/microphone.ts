import { runProcess } from "../../processes";

/** Where the system's settings keep what the person has said of programs like the browser. */
const consent = String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion\CapabilityAccessManager\ConsentStore\microphone`;

export async function microphoneAccess(): Promise<"granted" | "denied"> {
  const asked = [consent, `${consent}\\NonPackaged`].map((key) =>
    runProcess("reg", ["query", key, "/v", "Value"], { timeoutMs: 2_000 }).then(
      ({ stdout }) => /\bDeny\b/.test(stdout),
      () => false,
    ),
  );
  return (await Promise.all(asked)).includes(true) ? "denied" : "granted";
}
