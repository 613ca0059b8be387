/** The free space under an outline, also for a finger. It lies over what follows and takes up no room. */
export const OutlineTail = () => (
  <div aria-hidden data-outline-tail="" className="-mb-10 h-10 cursor-text" />
)
