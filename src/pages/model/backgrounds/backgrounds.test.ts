import { afterEach, expect, it, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { BUILTIN_BACKGROUNDS } from './builtin.ts'
import { backgroundBlur, backgroundDim, backgroundName, resolveBackground } from './choice.ts'
import {
  customPicture,
  forgetCustomBackground,
  getVersion,
  loadCustomBackground,
  subscribeBackgrounds,
} from './pictures.ts'
import { backgroundCss } from './style.ts'

afterEach(() => vi.unstubAllGlobals())

it.each([
  ['aurora', 'moss', 'aurora'],
  ['', 'moss', 'moss'],
  [undefined, '', 'none'],
  [undefined, 'none', 'none'],
])('a workspace with %j and the default %j shows %s', (background, backgroundId, shown) => {
  expect(resolveBackground({ background }, { backgroundId })).toBe(shown)
})

it('keeps terminals readable on pictures and blurs nothing else', () => {
  expect([backgroundDim('custom:a', 0.1), backgroundDim('ember', 0), backgroundDim('ember', 5)]).toEqual([0.35, 0, 0.9])
  expect([backgroundDim('ember', undefined), backgroundDim('ember', Number.NaN)]).toEqual([0.55, 0.55])
  expect([backgroundBlur('custom:a', 99), backgroundBlur('ember', 10), backgroundBlur('custom:a', undefined)]).toEqual([
    24, 0, 0,
  ])
})

it('names every choice', () => {
  const names = [undefined, 'none', 'custom:a', 'custom:b', 'moss', 'later'].map((choice) =>
    backgroundName(choice, [{ id: 'a', name: 'Горы' }]),
  )
  expect(names).toEqual(['наследует', 'без фона', 'Горы', 'своя картинка', 'Мох', 'later'])
})

it('has a size and a repeat for every layer that names its own', () => {
  for (const { image, size, repeat } of BUILTIN_BACKGROUNDS) {
    const layers = image.match(/(?:radial|linear)-gradient/g)?.length
    if (size !== 'cover') expect([size.split(',').length, repeat.split(',').length]).toEqual([layers, layers])
  }
})

it('asks for a picture once and again after a change of the library', async () => {
  const backgroundsData = vi.fn(async (id: string) => (id === 'bad' ? Promise.reject(new Error('gone')) : `data:${id}`))
  const main = fakeBridge({
    backgroundsData,
  })
  const heard = vi.fn()
  const stop = subscribeBackgrounds(heard)
  for (const id of ['a', 'a', 'bad', 'bad']) loadCustomBackground(id)
  expect(backgroundCss('custom:a')).toBeUndefined()
  await vi.waitFor(() => expect(heard).toHaveBeenCalledTimes(2))
  loadCustomBackground('bad')
  expect([backgroundsData.mock.calls.length, customPicture('bad')]).toEqual([2, undefined])
  expect(backgroundCss('custom:a')?.image).toBe('url("data:a")')

  const version = getVersion()
  main.emit('onBackgroundsChanged')
  expect([getVersion() > version, customPicture('a')]).toEqual([true, undefined])
  loadCustomBackground('a')
  forgetCustomBackground('a')
  await Promise.resolve()
  expect(customPicture('a')).toBeUndefined()
  stop()
})
