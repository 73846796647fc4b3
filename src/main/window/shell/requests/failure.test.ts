import { execFile } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { messageOf } from '#shared/base'
import { forPage } from './failure.ts'

const own = new Error('Не удалось сохранить: диск полон', {
  cause: Object.assign(new Error('write'), { syscall: 'write' }),
})

test.each<[name: string, work: () => Promise<unknown>, told: string]>([
  ['a subsystem', () => Promise.reject(own), own.message],
  ['a missing file', () => readFile('/нет/файла'), 'такого файла или папки нет: /нет/файла'],
  ['a name that cannot be', () => readFile('/a\0b'), 'недопустимый знак в имени'],
  [
    'a missing program',
    () => promisify(execFile)('/нет/программы'),
    'Программа «программы» не запустилась: такого файла или папки нет',
  ],
  [
    'a service that is silent',
    () => fetch('http://127.0.0.1:1', { signal: AbortSignal.timeout(0) }),
    'Сервер не отвечает. Проверьте подключение к интернету.',
  ],
])('what %s reports reaches the page in words for the user', async (_, work, told) => {
  const error = await work().catch(forPage)
  expect(messageOf(error)).toBe(told)
})
