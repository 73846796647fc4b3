import type { ITheme } from '@xterm/xterm'
import { getTheme, isLightColor } from '#pages/kit/themes'

const CUBE_LEVELS = [0, 95, 135, 175, 215, 255]
/** The first colour beyond the sixteen that themes name. */
const FIRST_EXTENDED = 16
/** Codex fills the plates behind its messages with these two greys, whatever the theme. */
const PLATE_COLORS = [236, 255]

type Rgb = readonly [number, number, number]

const toHex = (rgb: Rgb): string => `#${rgb.map((level) => level.toString(16).padStart(2, '0')).join('')}`

const fromHex = (color: string): Rgb => {
  const value = Number.parseInt(color.slice(1, 7), 16)
  return [value >> 16, (value >> 8) & 255, value & 255]
}

/** A plate that stands out a little from the background. */
function plateColor(background: string): string {
  const light = isLightColor(background)
  const [red, green, blue] = fromHex(background).map((level) =>
    Math.round(light ? 0.96 * level : 0.88 * level + 0.12 * 255),
  ) as [number, number, number]
  return toHex([red, green, blue])
}

function codexPalette(background: string): string[] {
  const cube = CUBE_LEVELS.flatMap((red) =>
    CUBE_LEVELS.flatMap((green) => CUBE_LEVELS.map((blue) => toHex([red, green, blue]))),
  )
  const greys = Array.from({ length: 24 }, (_, step) => toHex([8 + 10 * step, 8 + 10 * step, 8 + 10 * step]))
  const palette = [...cube, ...greys]
  for (const color of PLATE_COLORS) palette[color - FIRST_EXTENDED] = plateColor(background)
  return palette
}

/** The colours of a pane's terminal. */
export function terminalTheme(themeId: string, seeThrough: boolean, agent: string): ITheme {
  const { terminal } = getTheme(themeId)
  const light = isLightColor(terminal.background)
  const { red, green, yellow, blue, magenta, cyan, foreground, background } = terminal
  return {
    ...terminal,
    cursor: light ? '#000000' : '#ffffff',
    ...(!light && {
      selectionBackground: '#ffffff',
      selectionInactiveBackground: '#ffffff',
      selectionForeground: '#000000',
    }),
    brightRed: red,
    brightGreen: green,
    brightYellow: yellow,
    brightBlue: blue,
    brightMagenta: magenta,
    brightCyan: cyan,
    brightWhite: foreground,
    ...(agent === 'codex' && { extendedAnsi: codexPalette(background) }),
    // The background keeps its colour: the widget keeps text readable against it.
    ...(seeThrough && { background: `${background}00` }),
  }
}
