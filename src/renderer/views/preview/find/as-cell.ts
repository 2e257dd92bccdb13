/** So that what holds ends of lines stays one cell where a table is pasted. */
export const asCell = (text: string): string => (/^"|[\t\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text);
