/** The one customer that the shop knows. */
export const shopAccount = { name: "小李", password: "春茶-2026" };
