import { expect, test } from 'vitest'
import { pairAndroid } from './pairing.ts'

const adbThat = (says: Record<string, string>) => {
  const runs: string[] = []
  const run = async (_path: string, args: readonly string[]) => {
    runs.push(args.join(' '))
    return { stdout: says[args[0]!] ?? '', stderr: says[args[0]!] ? '' : `adb: unknown command ${args[0]}` }
  }
  return { runs, adb: { find: async () => 'adb', ensure: async () => 'adb', run, rows: () => [] } }
}

test('a phone that is paired already is connected without a code', async () => {
  const { adb, runs } = adbThat({ connect: 'connected to 192.168.1.5:41' })
  expect(await pairAndroid(adb, { hostPort: '192.168.1.5:41', code: '', connectPort: '' })).toBe('Телефон подключён')
  expect(runs).toEqual(['connect 192.168.1.5:41'])
})

test('an adb that knows no codes says what works instead', async () => {
  const pairing = { hostPort: '192.168.1.5:37123', code: '123456', connectPort: '41' }
  await expect(pairAndroid(adbThat({}).adb, pairing)).rejects.toThrow('Без провода')
})

test('the port is that of the phone which was paired', async () => {
  const { adb, runs } = adbThat({ pair: 'Successfully paired', connect: 'already connected to it' })
  await pairAndroid(adb, { hostPort: '192.168.1.5:37123', code: '123456', connectPort: '41' })
  expect(runs).toEqual(['pair 192.168.1.5:37123 123456', 'connect 192.168.1.5:41'])
})
