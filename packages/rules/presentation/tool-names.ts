import { catalogs } from '#messages/catalogues';

/** The tools that Sylvent itself gives to agents, by their ids, with their Chinese labels. */
export const toolNames: Readonly<Record<string, string>> = catalogs.zh.tools;
