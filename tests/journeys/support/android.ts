import { afterEach, beforeEach } from 'vitest'
import { startAdb, TestPhone } from '../../phones/android/index.ts'

interface Android {
  adb: Awaited<ReturnType<typeof startAdb>>
  phone: TestPhone
}

/**
 * An Android phone and the adb that can find it, new for each test. Call it before the application's own support: that
 * is cleaned up first then, and the picture of a failure still shows the phone.
 */
export function createAndroid(): Android {
  const android = {} as Android
  beforeEach(async () => {
    android.adb = await startAdb()
    android.phone = await new TestPhone().start()
  })
  afterEach(async () => {
    await android.phone.stop()
    await android.adb.stop()
  })
  return android
}
