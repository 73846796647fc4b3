// @vitest-environment happy-dom
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { applyUiTheme, DEFAULT_THEME, getTheme, isLightColor, THEMES, themeVars } from './index.ts'

test('an unknown theme is the default one', () => {
  expect([getTheme(''), getTheme(), getTheme('constructor')]).toEqual([DEFAULT_THEME, DEFAULT_THEME, DEFAULT_THEME])
  expect(THEMES.filter(({ ui }) => isLightColor(ui.bg)).map(({ id }) => id)).toEqual(['quillstone-light', 'light'])
})

test.each([
  ['#e5e5e5', true],
  ['#ffffff14', true],
  ['  F4F5F9', true],
  ['#9a9a9a', true],
  ['#999999', false],
  ['#fff', false],
  ['rgba(0, 0, 0, 0)', false],
])('%s is a light colour: %s', (color, light) => {
  expect(isLightColor(color)).toBe(light)
})

test('a dark terminal in a light interface has text colours of its own', () => {
  expect(themeVars(getTheme('light'))).toMatchObject({
    colorScheme: 'light',
    '--term': '#14161f',
    '--term-text': '#d7dae0',
    '--term-line': '#262a38',
  })
})

test('what a theme leaves out is derived, and nothing of the theme before stays', () => {
  const root = document.documentElement
  root.style.setProperty('--text', 'red')
  applyUiTheme(getTheme('quillstone-light'))
  expect(root.className).toBe('light-ui')
  applyUiTheme(getTheme('midnight'))
  expect(root.className).toBe('')
  const value = (name: string) => root.style.getPropertyValue(name)
  expect(value('--text')).toBe('')
  expect(value('--block')).toBe('color-mix(in srgb, var(--ink) 4%, transparent)')
  expect(value('--run')).toBe('#4ade80')
})

type Color = readonly number[]

/** Red, green and blue of "#rrggbb" or "#rrggbbaa", laid over what is below. */
function painted(hex: string, below: Color = []): Color {
  const [red = 0, green = 0, blue = 0, alpha = 255] = (hex.slice(1).match(/../g) ?? []).map((pair) =>
    Number.parseInt(pair, 16),
  )
  return [red, green, blue].map((value, i) => (value * alpha + (below[i] ?? 0) * (255 - alpha)) / 255)
}

/** As the guidelines for accessible pages define it. */
function contrast(...colors: [Color, Color]): number {
  const [dark = 0, light = 0] = colors
    .map((color) => color.map((value) => (value <= 10 ? value / 255 / 12.92 : ((value / 255 + 0.055) / 1.055) ** 2.4)))
    .map(([red = 0, green = 0, blue = 0]) => 0.2126 * red + 0.7152 * green + 0.0722 * blue)
    .sort((one, other) => one - other)
  return (light + 0.05) / (dark + 0.05)
}

test.each(THEMES.map(({ id, ui }) => [id, ui] as const))('each text of the theme %s can be read', (_, ui) => {
  const surfaces = [ui.bg, ui.bgElev, ui.bgElev2].map((surface) => painted(surface))
  const selected = surfaces.map((surface) => painted(ui.selected ?? `${ui.text}1a`, surface))
  const poor = [ui.text, ui.textDim, ui.textFaint].flatMap((text) =>
    [...surfaces, ...selected].filter((surface) => contrast(painted(text), surface) < 4.5).map(() => text),
  )
  expect(poor).toEqual([])
})

test('a page that applies no theme has the colours of the default one', () => {
  const css = readFileSync(join(import.meta.dirname, 'tokens.css'), 'utf8')
  const declared = new Map(
    [...css.matchAll(/^ {2}([\w-]+): (.+);$/gm)].map(([, name = '', value = '']) => [name, value]),
  )
  const resolved = (name: string): string | undefined => {
    const value = declared.get(name)
    const alias = /^var\((.+)\)$/.exec(value ?? '')?.[1]
    return alias ? resolved(alias) : value
  }
  const { colorScheme, ...vars } = themeVars(DEFAULT_THEME)
  expect(resolved('color-scheme')).toBe(colorScheme)
  expect(Object.fromEntries(Object.keys(vars).map((name) => [name, resolved(name)]))).toEqual(vars)
})
