import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { pretendWindows } from '../../../tests/as-windows.ts'
import { removeFolder } from '../../../tests/remove-folder.ts'
import { systemOpener } from './opener.ts'

test('Windows opens files and addresses with all letters of their names', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'opener-'))
  onTestFinished(() => removeFolder(folder))
  const told = join(folder, 'told')
  for (const [program, code] of Object.entries({ 'explorer.exe': 1, rundll32: 0 })) {
    writeFileSync(join(folder, program), `#!/bin/sh\nprintf '%s ' ${program} "$@" >> '${told}'\nexit ${code}\n`, {
      mode: 0o755,
    })
  }
  vi.stubEnv('PATH', folder + delimiter + process.env.PATH)
  onTestFinished(() => void vi.unstubAllEnvs())
  pretendWindows()
  expect(await systemOpener.openPath('/Сайт/план, 2.pdf')).toBe('')
  await vi.waitFor(() => expect(readFileSync(told, 'utf8')).toBe('explorer.exe "/Сайт/план, 2.pdf" '))
  expect(await systemOpener.openAddress('https://пример.рф/я?a=1&b#c')).toBe('')
  expect(readFileSync(told, 'utf8')).toMatch(/ https:\/\/xn--e1afmkfd.xn--p1ai\/%D1%8F\?a=1&b#c $/)
})
