// @vitest-environment happy-dom

import { render } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { VirtualList } from './virtual-list.tsx'

test('a row that takes the place of a higher one has its own height', () => {
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(300)
  vi.spyOn(HTMLElement.prototype, 'offsetHeight', 'get').mockImplementation(function (this: HTMLElement) {
    return this.textContent === 'error' ? 60 : 20
  })
  const list = (items: string[]) => (
    <VirtualList items={items} keyOf={(item) => item} rowHeight={20}>
      {(item) => item}
    </VirtualList>
  )
  const { container, rerender } = render(list(['a', 'error', 'b', 'c']))
  const places = () => [...container.querySelectorAll<HTMLElement>('[data-index]')].map(({ style }) => style.top)
  expect(places()).toEqual(['0px', '20px', '80px', '100px'])
  rerender(list(['a', 'b', 'c']))
  expect(places()).toEqual(['0px', '20px', '40px'])
})
