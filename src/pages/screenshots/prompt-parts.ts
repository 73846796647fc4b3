/** Characters of recognised text that a prompt carries. */
export const OCR_CAP = 2000

const PIXELS_PER_TOKEN = 750

/** What the picture costs the agent. */
export const estimateTokens = (width: number, height: number): number =>
  width > 0 && height > 0 ? Math.ceil((width * height) / PIXELS_PER_TOKEN) : 0

/** For an agent to read; no shell gets it. */
export const quotePath = (path: string): string => (/\s/.test(path) ? `"${path}"` : path)

/** A place in the picture as a share of its side. */
export const frac = (value: number, total?: number): string =>
  total ? Math.min(1, Math.max(0, value / total)).toFixed(2) : '0'

interface Pin {
  kind: 'pin'
  /** The number on its badge. */
  n: number
}

/** The pins among the marks on a screenshot, by their numbers. */
export const pinsOf = <Layer extends { kind: string }>({ layers }: { layers: readonly Layer[] }): (Layer & Pin)[] =>
  layers.filter((layer): layer is Layer & Pin => layer.kind === 'pin').sort((a, b) => a.n - b.n)
