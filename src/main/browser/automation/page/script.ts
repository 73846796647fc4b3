// The driver's script in a web page. It runs in a world of its own, which the page's scripts cannot see.

import { type Fields, fields } from './fields.in-page.ts'
import { type AccessibleNames, accessibleNames } from './names.in-page.ts'
import { type Outlines, outlines } from './outline.in-page.ts'
import { type Picking, picking } from './pick.in-page.ts'
import { type Reaching, reaching } from './reach.in-page.ts'
import { type ComposedTree, composedTree } from './tree.in-page.ts'

export const DRIVER_WORLD = 'yelto-driver'

export interface PageTools {
  tree: ComposedTree
  names: AccessibleNames
  outline: Outlines
  reach: Reaching
  fields: Fields
  pick: Picking
}

/** Puts the tools into the global `name`. Elements are numbered from `first` on. */
export const pageScript = (name: string, first: number): string => `void (globalThis.${name} ??= (() => {
  const tree = (${composedTree})(${first})
  const names = (${accessibleNames})(tree)
  return {
    tree,
    names,
    outline: (${outlines})(tree, names),
    reach: (${reaching})(tree, names),
    fields: (${fields})(tree, names),
    pick: (${picking})(tree, names),
  }
})())`
