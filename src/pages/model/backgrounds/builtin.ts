export interface Background {
  /** CSS image layers, the first on top. */
  image: string
  size: string
  repeat: string
}

export interface BuiltinBackground extends Background {
  id: string
  name: string
}

interface Tiling {
  sizes: string[]
  repeats: string[]
}

const background = (id: string, name: string, layers: string[], tiling?: Tiling): BuiltinBackground => ({
  id,
  name,
  image: layers.join(', '),
  size: tiling?.sizes.join(', ') ?? 'cover',
  repeat: tiling?.repeats.join(', ') ?? 'no-repeat',
})

const glow = (width: number, height: number, x: number, y: number, color: string, reach = 70): string =>
  `radial-gradient(${width}% ${height}% at ${x}% ${y}%, ${color}, transparent ${reach}%)`

const wash = (angle: number, from: string, to: string): string => `linear-gradient(${angle}deg, ${from}, ${to})`

const star = (x: number, y: number, alpha: number): string =>
  `radial-gradient(circle 1px at ${x}px ${y}px, rgb(255 255 255 / ${alpha}%) 99%, transparent)`

const gridLines = (angle: number): string => `linear-gradient(${angle}deg, rgb(255 255 255 / 6%) 1px, transparent 1px)`

/** Translucent throughout, so that the theme's own colour shows through. */
export const BUILTIN_BACKGROUNDS: readonly BuiltinBackground[] = [
  background('aurora', 'Аврора', [
    glow(90, 70, 12, -12, 'rgb(32 196 156 / 34%)'),
    glow(80, 70, 96, 0, 'rgb(138 92 246 / 32%)'),
    glow(110, 60, 50, 112, 'rgb(56 120 246 / 30%)'),
    wash(135, 'rgb(6 54 58 / 42%)', 'rgb(7 10 28 / 42%)'),
  ]),
  background(
    'nebula',
    'Туманность',
    [
      star(40, 60, 40),
      star(180, 150, 28),
      glow(75, 70, 20, 22, 'rgb(206 62 168 / 30%)'),
      glow(85, 75, 84, 82, 'rgb(86 84 236 / 34%)'),
      wash(160, 'rgb(38 14 58 / 42%)', 'rgb(8 10 30 / 42%)'),
    ],
    {
      sizes: ['190px 190px', '260px 260px', 'cover', 'cover', 'cover'],
      repeats: ['repeat', 'repeat', 'no-repeat', 'no-repeat', 'no-repeat'],
    },
  ),
  background('deep-ocean', 'Глубина', [
    glow(120, 70, 50, -18, 'rgb(34 190 220 / 32%)'),
    glow(80, 70, 8, 96, 'rgb(24 74 190 / 34%)'),
    wash(180, 'rgb(6 44 74 / 38%)', 'rgb(4 14 38 / 42%)'),
  ]),
  background('graphite', 'Графит', [
    'linear-gradient(135deg, rgb(255 255 255 / 8%), transparent 42%)',
    glow(80, 70, 86, 10, 'rgb(148 163 184 / 20%)'),
    wash(180, 'rgb(44 48 56 / 36%)', 'rgb(18 20 24 / 40%)'),
  ]),
  background('ember', 'Угли', [
    glow(110, 65, 50, 114, 'rgb(249 115 22 / 36%)'),
    glow(70, 60, 6, 98, 'rgb(220 38 38 / 30%)'),
    wash(180, 'rgb(12 8 8 / 40%)', 'rgb(52 24 10 / 42%)'),
  ]),
  background('moss', 'Мох', [
    glow(85, 75, 14, 12, 'rgb(74 160 78 / 32%)'),
    glow(85, 75, 90, 92, 'rgb(20 132 116 / 32%)'),
    wash(150, 'rgb(14 40 22 / 40%)', 'rgb(6 22 18 / 42%)'),
  ]),
  background('violet-haze', 'Фиолетовая дымка', [
    glow(95, 75, 90, -14, 'rgb(150 92 246 / 36%)'),
    glow(80, 70, 8, 94, 'rgb(168 56 190 / 30%)'),
    wash(160, 'rgb(28 20 66 / 42%)', 'rgb(14 10 40 / 42%)'),
  ]),
  background(
    'carbon-grid',
    'Карбон',
    [
      gridLines(0),
      gridLines(90),
      'radial-gradient(farthest-corner, transparent 42%, rgb(0 0 0 / 42%))',
      wash(160, 'rgb(44 54 72 / 36%)', 'rgb(20 26 38 / 40%)'),
    ],
    {
      sizes: ['26px 26px', '26px 26px', 'cover', 'cover'],
      repeats: ['repeat', 'repeat', 'no-repeat', 'no-repeat'],
    },
  ),
]

export const builtinBackground = (id: string): BuiltinBackground | undefined =>
  BUILTIN_BACKGROUNDS.find((background) => background.id === id)
