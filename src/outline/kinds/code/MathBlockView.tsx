/*
 * Typesets a block's text as a display formula, or shows the given hint when the text is blank;
 * trimming serves only that test.
 */
import { MathSpan } from "#editor/view/mathTypesetter.tsx"

interface MathBlockViewProps {
  readonly text: string
  /** What stands there without a formula. */
  readonly empty: string
}

export const MathBlockView = ({ text, empty }: MathBlockViewProps) =>
  text.trim() ? (
    <div data-math-block="" className="code-formula">
      <MathSpan tex={text} display rawLength={text.length} />
    </div>
  ) : (
    <div className="text-muted-foreground">{empty}</div>
  )
