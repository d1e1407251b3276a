import "@/ui/theme.css";
import { createElement } from "react";
import { createRoot } from "react-dom/client";
import { App } from "./app-root";

export function startApp(): void {
  const container = document.getElementById("root");
  if (container === null) throw new Error("The page has no element to render into.");
  createRoot(container).render(createElement(App));
}

startApp();
