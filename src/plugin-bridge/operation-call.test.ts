/*
 * Checks that a failed call rejects with one record shape, both when asking rejects with its own
 * message and when it resolves to nothing, which brings in the fallback message.
 */
import { expect, test } from "vitest";
import { createOperationCall } from "./operation-call";

test.each([
  [() => Promise.reject(new Error("could not be cloned")), { message: "could not be cloned", requestId: "unknown" }],
  [() => Promise.resolve(undefined), { message: "插件宿主操作失败", requestId: "unknown" }],
])("whatever goes wrong is thrown as a record with a code (%#)", async (answer, told) => {
  const call = createOperationCall({ ask: answer as never, onPush() {} });
  await expect(call("host.get-info" as never)).rejects.toMatchObject({
    name: "RiziroPluginError",
    code: "PLUGIN_INTERNAL_ERROR",
    operation: "host.get-info",
    ...told,
  });
});
