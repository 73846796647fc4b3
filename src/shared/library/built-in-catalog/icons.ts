/** Lines on a 24×24 grid. */
const GLYPHS = {
  automation: 'M12 4v16M4 12h16M6.5 6.5l11 11M17.5 6.5l-11 11',
  blocks: 'M5 5h6v6H5zM13 9h6v6h-6zM5 14h6v5H5z',
  book: 'M5 5h5a2 2 0 0 1 2 2v12a2 2 0 0 0-2-2H5zM19 5h-5a2 2 0 0 0-2 2v12a2 2 0 0 1 2-2h5z',
  bolt: 'M13 4 6 13h5l-1 7 7-9h-5z',
  branch: 'M7 4v16M17 4v4c0 4-4 5-10 6',
  browser: 'M4 6h16v12H4zM4 10h16',
  chart: 'M6 19V9M11 19V5M16 19v-7M20 19H4',
  chat: 'M5 6h14v10h-8l-4 3v-3H5z',
  cloud: 'M7 17a4 4 0 0 1 0-8 5 5 0 0 1 9.6 1A3.6 3.6 0 0 1 17 17z',
  code: 'M9 6l-5 6 5 6M15 6l5 6-5 6',
  database: 'M5 7c0-4 14-4 14 0v10c0 4-14 4-14 0zM5 7c0 4 14 4 14 0M5 12c0 4 14 4 14 0',
  image: 'M5 5h14v14H5zM5 16l4-4 4 4 2-2 4 4M15 9h.1',
  loop: 'M5 12a7 7 0 0 1 12-5l2 2M19 5v4h-4M19 12a7 7 0 0 1-12 5l-2-2M5 19v-4h4',
  note: 'M6 4h9l3 3v13H6zM9 11h6M9 15h6',
  pen: 'M5 19l1-4L16 5l3 3L9 18z',
  review: 'M5 7h14M5 12h6M5 17h4M13 16l2.5 2.5L20 13',
  search: 'M11 5a6 6 0 1 0 0 12 6 6 0 0 0 0-12M16 16l4 4',
  shield: 'M12 4l7 3v5c0 4-3 7-7 8-4-1-7-4-7-8V7z',
  shorter: 'M5 7h14M5 12h9M5 17h5',
  sliders: 'M5 8h8M17 8h2M5 16h2M11 16h8M15 6v4M9 14v4',
}

export type Glyph = keyof typeof GLYPHS

const HUES: Readonly<Record<string, number>> = {
  development: 215,
  design: 320,
  databases: 160,
  productivity: 42,
  monitoring: 22,
  ai: 265,
  docs: 190,
  security: 355,
  communications: 200,
}

export function iconOf(glyph: Glyph, category: string): string {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24"><rect width="24" height="24" rx="6" fill="hsl(${HUES[category]},50%,38%)"/><path d="${GLYPHS[glyph]}" fill="none" stroke="#fff" stroke-width="1.6" stroke-linecap="round" stroke-linejoin="round" transform="translate(2.4 2.4) scale(.8)"/></svg>`
  return `data:image/svg+xml,${encodeURIComponent(svg)}`
}
