/** All that pages can ask for, out of the families of this folder. */
import type { FloatingPages } from "../pages/floating";
import { attachmentOperations, type AttachmentPorts } from "./attachments";
import { contextOperations, type ContextPorts } from "./context";
import { createFloatingOperations } from "./floating";
import { modelOperations, type ModelPorts } from "./models";
import { networkOperations, type NetworkPorts } from "./network";
import type { OperationTable } from "./operation";
import { createPerson } from "./person";
import { routingOperations } from "./routing";
import { runtimeOperations, type RuntimePorts } from "./runtime";
import { secretOperations, type SecretPorts } from "./secrets";
import { sessionOperations, type SessionPorts } from "./sessions";
import { workspaceOperations, type WorkspacePorts } from "./workspace";

/** What other features do for plugins. */
export type HostPorts = ModelPorts &
  ContextPorts &
  Pick<AttachmentPorts, "extractText"> &
  Omit<WorkspacePorts, "person"> &
  Omit<SessionPorts, "person"> &
  Omit<RuntimePorts, "person"> &
  Omit<SecretPorts, "person">;

/**
 * The parameters are read off the functions themselves, so a new port of `createPerson` or
 * `routingOperations` is demanded here without another edit.
 */
type OwnPorts = NetworkPorts &
  Parameters<typeof createPerson>[0] &
  Parameters<typeof routingOperations>[0] &
  Pick<AttachmentPorts, "dialogs"> & { floating: FloatingPages };

/**
 * One person serves the families that ask questions. They share its queue and its memory of
 * answers, so a plugin has one question open at a time, and refusals in one family count in the
 * others. A person for each family would give a page a fresh count in each.
 */
export function createOperationTable(given: HostPorts & OwnPorts): OperationTable {
  const ports = { ...given, person: createPerson(given) };
  // The families are spread into one object, where a later entry replaces an earlier one of the
  // same name. Names must therefore differ between families.
  return {
    ...modelOperations(ports),
    ...routingOperations(ports),
    ...contextOperations(ports),
    ...attachmentOperations(ports),
    ...networkOperations(ports),
    ...workspaceOperations(ports),
    ...sessionOperations(ports),
    ...runtimeOperations(ports),
    ...secretOperations(ports),
    ...createFloatingOperations(given.floating),
  };
}
