import { useEffect, useState } from 'react'
import type { GitDiffRecord } from '#shared/project/git'
import { diffKey, useChanges } from './store.ts'

/**
 * While a refresh reads the diff anew the last one stays, and with it the user's place in it and what he is about to press.
 * Nothing without a path.
 */
export function useDiff(root: string, path: string | undefined, staged: boolean): GitDiffRecord | undefined {
  const stored = useChanges(({ diffs }) => (path ? diffs[diffKey(root, path, staged)] : undefined))
  const [last, setLast] = useState(stored)
  if (stored && stored !== last) setLast(stored)
  useEffect(() => {
    if (path && !stored) void useChanges.getState().loadDiff(root, path, staged)
  }, [stored, root, path, staged])
  return stored ?? (last?.path === path && last?.staged === staged ? last : undefined)
}
