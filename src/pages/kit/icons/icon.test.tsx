import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import { Icon, PATHS } from './index.ts'

const draw = (props: Parameters<typeof Icon>[0]) => renderToStaticMarkup(<Icon {...props} />)

test('all icons draw something, the brand marks in their own colours', () => {
  const names = Object.keys(PATHS)
  for (const name of names) expect(draw({ name }), name).toMatch(/<(path|circle|rect) /)
  expect(draw({ name: 'claude' })).toContain('viewBox="0 0 24 24" fill="#D97757" stroke="none"')
  expect(draw({ name: 'bell' })).toContain('fill="none" stroke="currentColor" stroke-width="1.5"')
})

test('a title is read out; a name outside of the set keeps its place empty', () => {
  expect(draw({ name: 'bell', title: 'Звук' })).toContain('role="img" aria-label="Звук"><title>Звук</title>')
  const empty = draw({ name: 'constructor', size: 20, style: { display: 'inline' } })
  expect(empty).toMatch(/^<svg width="20" height="20" [^>]*aria-hidden="true"[^>]*><\/svg>$/)
  expect(empty).toContain('style="display:inline;flex-shrink:0"')
})
