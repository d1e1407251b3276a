import { BrowserRouter, Route, Routes } from "react-router";
import { ScrollToTopOnNavigate } from "./scroll-to-top";

/** The frame of every page. */
export function AppLayout() {
  return (
    <BrowserRouter>
      <ScrollToTopOnNavigate />
      <div className="flex min-h-dvh flex-col">
        <main className="flex-1">
          <Routes>
            <Route path="*" element={<h1 className="p-8 text-2xl font-semibold">Brambleport</h1>} />
          </Routes>
        </main>
      </div>
    </BrowserRouter>
  );
}
