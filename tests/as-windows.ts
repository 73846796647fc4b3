import { onTestFinished } from 'vitest'

/** Until the test ends the code under test takes this computer for one with Windows. */
export function pretendWindows() {
  const { platform } = process
  Object.defineProperty(process, 'platform', { value: 'win32' })
  onTestFinished(() => void Object.defineProperty(process, 'platform', { value: platform }))
}
