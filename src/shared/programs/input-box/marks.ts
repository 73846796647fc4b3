import type { InputRegion, RegionRow } from './types.ts'

// How the agent programs and shells draw the place where the user types.

/** A prompt mark of an agent program, behind the bars of its box. */
export const AGENT_MARKER_RE = /^[\s│┃║]*[❯›⟩]\s+/
/** Near the start of the row, what may be the mark that ends a shell's prompt: paths and output have such signs too. */
export const SHELL_MARKER_RE = /^[^>$#%]{0,80}[>$#%]\s*/
/** Rows of status and frames, which end the typed text above them. */
export const SYSTEM_RE = /^\s*[✻✽✢✳·●○⏺⎿⏵⏸?╭╰─━]/
/** The rules above and below Claude Code's box. A named session has its name in the upper one. */
export const isRule = (text: string): boolean => /^[─━═]{3,}$|\S ─+$/.test(text.trim())
/** How far above the cursor a prompt mark may stand. */
export const MAX_LOOKUP = 24

export const OPENCODE_BOX_RE = /^\s*┃(?: {2}|\s*$)/
/** What OpenCode shows in an empty box. */
export const OPENCODE_PLACEHOLDER_RE = /^Ask anything…/

const CODEX_FOOTER_RE =
  /^\s*(?:gpt-\S+.*\s·|\d+% context left|\? for shortcuts|esc to interrupt|shift\+enter|tab to queue)/i
export const codexFooter = (text: string): boolean => CODEX_FOOTER_RE.test(text)

/** What agent programs show in place of a long paste or of a picture. */
export const SHORT_MARKS = /\[(?:Image #?\d+|(?:Pasted|\.{3}Truncated) [^\]]*\d[^\]]*)\]/g

/** More keys than this would keep the program busy for seconds. */
export const MAX_ERASE = 20_000

/** Where a row's text ends, without the right bar of its box. */
export const textEnd = (text: string): number => text.trimEnd().replace(/\s*[│┃║]$/, '').length

/** Where a row's text begins, behind blanks and bars. */
export const contentStart = (text: string): number => /^[\s│┃║]*/.exec(text)?.[0].length ?? 0

export const rowLength = ({ units, start, end }: RegionRow): number => units?.length ?? end - start

export function regionStart({ rows }: InputRegion): { x: number; y: number } | undefined {
  const first = rows[0]
  return first && { x: first.start, y: first.y }
}

/** Cells from the region's first one to its end, whole rows between. */
export function selectionLength({ rows }: InputRegion, cols: number): number {
  const first = rows[0]
  const last = rows.at(-1)
  return first && last ? (last.y - first.y) * cols + last.end - first.start : 0
}
