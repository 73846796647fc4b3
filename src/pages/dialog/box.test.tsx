// @vitest-environment happy-dom

import { screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import { renderPage } from '#pages/kit/ui/testing'
import { Box } from './box.tsx'

test.each([
  [false, []],
  [true, ['Разрешить', 'Отмена']],
])('a careful box that is answerable: %s', async (answerable, working) => {
  const texts = { title: '', message: 'Купить?', buttons: ['Отмена', 'Разрешить'] }
  const view = { kind: 'box', type: 'question', ...texts, defaultButton: 0, cancelButton: 0, careful: true } as const
  await renderPage(<Box view={{ ...view, buttons: [...view.buttons] }} answerable={answerable} />)
  const buttons = screen.getAllByRole<HTMLButtonElement>('button').filter(({ disabled }) => !disabled)
  expect(buttons.map(({ textContent }) => textContent)).toEqual(working)
  expect(document.activeElement).toBe(document.body)
})
