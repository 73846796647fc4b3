import { act, fireEvent, type RenderResult, render, screen } from '@testing-library/react'
import type { ReactNode } from 'react'
import { watchPointer } from './aimed.ts'

let page: RenderResult | undefined

/**
 * Renders the view into the document and lets its effects and the bridge's answers settle. A further call in the same
 * test renders in its place, as a parent would; `null` unmounts it. Gives the element that holds it, which
 * is removed after each test.
 */
export async function renderPage(view: ReactNode): Promise<HTMLElement> {
  await act(async () => {
    if (page?.container.isConnected) page.rerender(view)
    else page = render(view)
  })
  return page!.container
}

type Name = string | RegExp

export const button = (name: Name): HTMLButtonElement => screen.getByRole('button', { name })

/** Also of a button that tells a reason, and therefore keeps the focus. */
export const isDisabled = (element: Element): boolean => element.matches(':disabled, [aria-disabled="true"]')

export const press = (name: Name): Promise<void> => act(async () => button(name).click())

/** Clicks what has the label, such as a box. */
export const tick = (label: Name): Promise<void> => act(async () => screen.getByLabelText(label).click())

export const fill = (label: string, value: string): Promise<void> =>
  act(async () => void fireEvent.change(screen.getByLabelText(label), { target: { value } }))

/** Each call comes long after the one before. */
let clickedAt = 0

/** The user clicks where the element has come by itself a moment before. */
export async function clickNewcomer(element: Element): Promise<void> {
  const stopWatching = watchPointer()
  clickedAt += 1e9
  const point = (type: string, target: Element, earlier = 0) => {
    const event = new MouseEvent(type, { bubbles: true, clientX: 5, clientY: 5, detail: 1 })
    Object.defineProperties(event, { timeStamp: { value: clickedAt - earlier } })
    return act(async () => target.dispatchEvent(event))
  }
  element.getBoundingClientRect = () => new DOMRect(0, 0, 10, 10)
  await point('pointermove', document.body, 1000)
  await point('pointerover', element, 100)
  await point('click', element)
  stopWatching()
}
