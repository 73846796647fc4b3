// @vitest-environment happy-dom

import { screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import { renderPage } from '#pages/kit/ui/testing'
import { Box } from './box.tsx'

test.each([
  [false, ['Отмена']],
  [true, ['Разрешить', 'Отмена']],
])('answerable: %s', async (answerable, working) => {
  const texts = { title: '', message: 'Купить?', buttons: ['Отмена', 'Разрешить'] }
  const view = { kind: 'box', type: 'question', ...texts, defaultButton: 0, cancelButton: 0 } as const
  await renderPage(<Box view={{ ...view, buttons: [...view.buttons] }} answerable={answerable} />)
  const buttons = screen.getAllByRole<HTMLButtonElement>('button').filter(({ disabled }) => !disabled)
  expect(buttons.map(({ textContent }) => textContent)).toEqual(working)
})
