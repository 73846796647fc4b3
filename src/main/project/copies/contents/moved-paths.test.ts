import { expect, test } from 'vitest'
import { movePaths } from './moved-paths.ts'

const moved = (from: string, to: string, text: string) => movePaths(from, to)(Buffer.from(text)).toString()

test.each([
  ['#!/home/я/shop/.venv/bin/python', '#!/copy/.venv/bin/python'],
  ['url=file:///home/%D1%8F/shop', 'url=file:///copy'],
  ['/home/я/shop-old /home/я/shop.bak /home/я/shopping /mnt/home/я/shop', undefined],
  ['"/home/я/shop", \'/home/я/shop/\'', '"/copy", \'/copy/\''],
  ['c++ -I/home/я/shop/include -L/home/я/shop', 'c++ -I/copy/include -L/copy'],
  ['/x-I/home/я/shop', undefined],
  ['/home/я/shop\0', undefined],
])('%j', (text, wanted = text) => {
  expect(moved('/home/я/shop', '/copy', text)).toBe(wanted)
})

test('a starter in a virtual environment of Windows leads to the Python of the copy', () => {
  const starter = (folder: string) =>
    `MZ\0C:\\work\\shop\0#!"${folder}\\.venv\\Scripts\\python.exe"\n\r\nPK\x03\x04C:\\work\\shop`
  expect(moved('C:\\work\\shop', 'C:\\copy', starter('C:\\work\\shop'))).toBe(starter('C:\\copy'))
})

test('a short path counts only where it names something that is there: others may be pages of a site', () => {
  expect(moved('/usr', '/copy', "'/usr/login' /usr/bin/env '/usr'")).toBe("'/usr/login' /copy/bin/env '/usr'")
})
