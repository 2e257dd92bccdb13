import { registry } from "../../processes";

/** Where the system's settings keep what the person has said of programs like the browser. */
const consent = String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion\CapabilityAccessManager\ConsentStore\microphone`;

export async function microphoneAccess(): Promise<"granted" | "denied"> {
  const isDenied = [consent, `${consent}\\NonPackaged`].some((key) => registry.read(key, "Value") === "Deny");
  return isDenied ? "denied" : "granted";
}
