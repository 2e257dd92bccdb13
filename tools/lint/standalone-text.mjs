/**
 * The text of what stands in `standalone(…)` runs where nothing else of its module is, and where bundlers have given what
 * it names another name. So it may name nothing but its arguments and what every program has.
 */
export const standaloneText = {
  meta: {
    type: "problem",
    schema: [],
    messages: {
      outside: '"{{ name }}" is not there where the text of this function runs. Hand it in, or write it inside.',
      literal: "Write the function here, so that this rule can see what it names.",
    },
  },
  create(context) {
    return {
      "CallExpression[callee.name='standalone']"({ arguments: [run] }) {
        if (!["FunctionExpression", "ArrowFunctionExpression"].includes(run?.type)) {
          return context.report({ node: run, messageId: "literal" });
        }
        const { scopeManager } = context.sourceCode;
        for (const { identifier, resolved, isTypeReference } of scopeManager.acquire(run).through) {
          if (
            !resolved?.defs.length ||
            isTypeReference ||
            ["TSTypeQuery", "TSQualifiedName"].includes(identifier.parent.type)
          )
            continue;
          context.report({ node: identifier, messageId: "outside", data: { name: identifier.name } });
        }
      },
    };
  },
};
