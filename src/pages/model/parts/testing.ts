import { createElement, type ReactNode } from 'react'
import { joinParts, PageContext } from './join.ts'
import type { PagePart } from './page.ts'

/** The view in a page that consists of these parts only. */
export const withParts = (view: ReactNode, ...parts: PagePart[]): ReactNode =>
  createElement(PageContext, { value: joinParts(parts) }, view)
