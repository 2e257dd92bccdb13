/*
 * Lets a plugin read and set its own routing rules, both under the one permission to write them.
 * Whose rules they are comes from the call and not from the input, so a page cannot name another
 * plugin.
 */
import * as z from "zod";
import type { Routing } from "../routing";
import { rulesSchema } from "../routing/rules";
import type { OperationFamily } from "./operation";

/** The rules by which conversations that follow the plugin find their model. */
export const routingOperations = ({
  rulesOf,
  setRules,
}: Pick<Routing, "rulesOf" | "setRules">): OperationFamily<"routing.get" | "routing.set"> => ({
  "routing.get": {
    permission: "modelRouting.rules.write",
    input: z.void(),
    run: (_, { plugin }) => rulesOf(plugin.manifest.id),
  },
  "routing.set": {
    permission: "modelRouting.rules.write",
    input: rulesSchema,
    run: (rules, { plugin }) => setRules(plugin.manifest, rules),
  },
});
