import { act, fireEvent, type RenderResult, render, screen } from '@testing-library/react'
import type { ReactNode } from 'react'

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
