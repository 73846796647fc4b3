import { expect, test } from 'vitest'
import { TypingOrder } from './typing-order.ts'

test('keys wait for the paste before them, and pastes for the keys before those', () => {
  const order = new TypingOrder()
  const sent: string[] = []
  const type = (text: string) => order.add(() => void sent.push(text))
  type('a')
  const first = order.reserve()
  type('b')
  const second = order.reserve()
  type('c')
  second(() => type('<2>'))
  expect(sent).toEqual(['a'])
  first(() => {
    type('<1')
    type('>')
  })
  expect(sent).toEqual(['a', '<1', '>', 'b', '<2>', 'c'])
})

test('a paste that fails holds nothing up', () => {
  const order = new TypingOrder()
  const sent: string[] = []
  const fill = order.reserve()
  order.add(() => void sent.push('a'))
  fill(() => {})
  order.add(() => void sent.push('b'))
  expect(sent).toEqual(['a', 'b'])
})
