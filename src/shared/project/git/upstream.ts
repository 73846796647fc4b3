/** `git switch -c feature origin/main` links a branch with one of another name: a push would go there. */
export const followsOther = (branch: string, upstream: string): boolean =>
  upstream.slice(upstream.indexOf('/') + 1) !== branch
