/** One thing that a page can ask for. Each family of them is a function that makes a part of the table. */
import type { InputOf, PluginOperationName, PluginPermission, ResultOf } from "@riziro/shared/plugins";
import type * as z from "zod";
import type { PermittedPlugin } from "../grants";
import type { PluginPageView } from "../pages/views";

export interface OperationCall extends PermittedPlugin {
  /** The page that asks. */
  view: PluginPageView;
  /** Stands for all that the page has sent: two requests that differ in anything have different ones. */
  inputHash: string;
  /** Nobody waits for the result any more. */
  signal: AbortSignal;
}

export interface Operation<Name extends PluginOperationName> {
  permission: PluginPermission;
  /** A person has to answer first, and takes their time. */
  asksPerson?: true;
  /** What the page sends is checked before anything else. */
  input: z.ZodType<InputOf<Name>>;
  run(input: InputOf<Name>, call: OperationCall): Promise<ResultOf<Name>> | ResultOf<Name>;
}

/** Everything but `requests.cancel`, which needs no permission. */
export type OperationTable = { [Name in Exclude<PluginOperationName, "requests.cancel">]: Operation<Name> };

/** What one family brings along. */
export type OperationFamily<Name extends keyof OperationTable> = Pick<OperationTable, Name>;
