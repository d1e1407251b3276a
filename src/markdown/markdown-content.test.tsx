// @vitest-environment jsdom
import { cleanup, render } from "@testing-library/react";
import { AccountsProvider } from "applesauce-react/providers";
import { MemoryRouter } from "react-router";
import { afterEach, expect, test } from "vitest";
import { accounts } from "@/identity/accounts/accounts";
import { TooltipProvider } from "@/ui/controls/tooltip";
import { MarkdownContent, type MarkdownContentProps } from "./markdown-content";

afterEach(cleanup);

function show(content: string, options: Omit<MarkdownContentProps, "content"> = {}): HTMLElement {
  const { container } = render(
    <AccountsProvider manager={accounts}>
      <TooltipProvider>
        <MemoryRouter>
          <MarkdownContent content={content} {...options} />
        </MemoryRouter>
      </TooltipProvider>
    </AccountsProvider>,
  );
  return container;
}

test.each([
  "<script>window.harm = 1</script>",
  "<img src=x onerror=window.harm=1>",
  "<svg><script>window.harm = 1</script></svg>",
  '<a href="javascript:alert(1)">press</a>',
  '<a href="java\nscript:alert(1)">press</a>',
  "[press](javascript:alert(1))",
  "[press](JaVaScRiPt&colon;alert(1))",
  "[press](data:text/html,<script>alert(1)</script>)",
  "<iframe src=https://evil.example></iframe>",
  "<form action=https://evil.example><button>Sign in</button></form>",
  '<div style="position:fixed;inset:0">over everything</div>',
  "<style>body { display: none }</style>",
  '<math><mtext><table><mglyph><style><img src=x onerror="window.harm=1">',
  '<noscript><p title="</noscript><img src=x onerror=window.harm=1>">',
  '<base href="https://evil.example"><meta http-equiv=refresh content="0;url=https://evil.example">',
])("nothing of %s can do harm", (content) => {
  for (const allowHtml of [false, true]) {
    const text = show(content, { allowHtml });
    const kinds =
      "script, iframe, form, style, object, embed, base, meta, link, svg:not(.lucide), math, button";
    expect([...text.querySelectorAll(kinds)].map((element) => element.outerHTML)).toEqual([]);
    for (const element of text.querySelectorAll("*")) {
      for (const { name, value } of element.attributes) {
        expect(name).not.toMatch(/^on|^srcdoc$/);
        expect(value).not.toMatch(/^\s*(javascript|data:text)/i);
      }
    }
    cleanup();
  }
});
