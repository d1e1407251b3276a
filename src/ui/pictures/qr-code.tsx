/*
 * Draws a text as a QR code on a canvas, again whenever the text, size or level changes. An error
 * in drawing becomes state: the canvas is hidden, and a message with a retry button takes its
 * place.
 */
import { useCallback, useEffect, useRef, useState } from "react";
import { encode, type QrCodeGenerateOptions } from "uqr";
import { messageOf } from "@/lib/error-message";
import { mergeClassNames } from "../class-names";
import { RetryButton } from "../feedback/retry-controls";

type Level = NonNullable<QrCodeGenerateOptions["ecc"]>;

function drawQrCode(canvas: HTMLCanvasElement, value: string, size: number, level: Level): void {
  // With boostEcc off, the level stays the one that was asked for.
  const code = encode(value, { ecc: level, boostEcc: false, border: 1 });
  canvas.width = size;
  canvas.height = size;
  const context = canvas.getContext("2d");
  if (!context) throw new Error("This browser has no canvas to draw on.");
  context.fillStyle = "#ffffff";
  context.fillRect(0, 0, size, size);
  context.fillStyle = "#000000";
  // Edges on whole pixels, so that no seam shows between two dark modules.
  const edge = (module: number) => Math.round((module * size) / code.size);
  code.data.forEach((row, y) => {
    row.forEach((dark, x) => {
      // Width and height are differences of rounded edges. At size 256 with 23 modules, edge(3) is
      // 33 and edge(4) is 45, so that module is 12 wide and its neighbours 11.
      if (dark) context.fillRect(edge(x), edge(y), edge(x + 1) - edge(x), edge(y + 1) - edge(y));
    });
  });
}

export function QrCode({
  value,
  size = 256,
  level = "M",
  className,
}: {
  value: string;
  size?: number;
  level?: Level;
  className?: string;
}) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const [failure, setFailure] = useState<string | null>(null);

  // Serves both the effect and the retry button. The canvas is only hidden after a failure, never
  // unmounted, so a retry still finds it.
  const draw = useCallback(() => {
    setFailure(null);
    try {
      if (canvas.current) drawQrCode(canvas.current, value, size, level);
    } catch (error) {
      setFailure(messageOf(error, "Could not render QR code."));
    }
  }, [value, size, level]);
  useEffect(draw, [draw]);

  return (
    <>
      <canvas
        ref={canvas}
        role="img"
        aria-label="QR code"
        hidden={failure !== null}
        className={mergeClassNames("rounded-md", className)}
      />
      {failure !== null && (
        <div className="space-y-2 text-sm">
          <p role="alert">Could not display QR code: {failure}</p>
          <RetryButton onRetry={draw} />
        </div>
      )}
    </>
  );
}
