/** What the model is told of a call that the person has refused. A page knows such a call by it. */
export const REFUSED_BY_PERSON = "用户拒绝了此操作。不要换一种方式去做同一件事；请改用别的方案，或询问用户";
