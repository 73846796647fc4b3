import { expect, test, vi } from 'vitest'
import { completeBridge, knows } from './bridge.ts'

test('what an older application lacks is refused to whoever waits for it, and its events never come', async () => {
  const unheard = vi.fn()
  process.on('unhandledRejection', unheard)
  globalThis.yelto = { platform: 'linux', ptyHas: async () => true } as unknown as typeof yelto
  completeBridge()
  expect([yelto.platform, await yelto.ptyHas('p'), knows('ptyHas'), knows('ptySnapshot')]).toEqual([
    'linux',
    true,
    true,
    false,
  ])
  yelto.onPtyExit(() => {})()
  yelto.ptyKill('p')
  await expect(yelto.ptySnapshot('p')).rejects.toThrow('Обновите приложение')
  await new Promise((resolve) => setTimeout(resolve))
  process.off('unhandledRejection', unheard)
  expect(unheard).not.toHaveBeenCalled()
})
