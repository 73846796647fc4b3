import { expect, test, vi } from 'vitest'

const steps = vi.hoisted((): string[] => [])
vi.mock(import('#shared/platform'), async (load) => ({
  ...(await load()),
  takeOwnName() {},
  leaveProgramUnit: async () => void steps.push('leaves the unit'),
}))
vi.mock('#main/app/start', () => {
  steps.push('loads the rest')
  return { runMain: async () => void steps.push('starts the browser') }
})

test('systemd can no longer end the application with a page or program for which the memory runs out', async () => {
  await import('./main.ts')
  await expect.poll(() => steps).toEqual(['leaves the unit', 'loads the rest', 'starts the browser'])
})
