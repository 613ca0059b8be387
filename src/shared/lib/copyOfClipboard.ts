/** Copies the data of a clipboard event, which the browser empties as soon as the event is over. */
export const copyOfClipboard = (clipboard: DataTransfer): DataTransfer => {
  const copy = new DataTransfer()
  for (const type of clipboard.types) {
    if (type !== "Files") copy.setData(type, clipboard.getData(type))
  }
  for (const file of clipboard.files) copy.items.add(file)
  return copy
}
