import { push, request } from "./row";

export const terminalMessages = {
  "terminal:create": request<[input: unknown]>().as("createTerminal"),
  "terminal:input": request<[input: unknown]>().as("writeTerminal"),
  "terminal:resize": request<[input: unknown]>().as("resizeTerminal"),
  "terminal:kill": request<[terminalId: string]>().as("killTerminal"),
  "terminal:snapshot": request<[terminalId: string]>().as("getTerminalSnapshot"),
  "terminal:list": request().as("listTerminals"),
  "terminal:output": push<[payload: unknown]>().as("onTerminalOutput"),
  "terminal:exit": push<[payload: unknown]>().as("onTerminalExit"),
};
