a1 210 chioma main: Count down from three minutes
a2 208 chioma main: Take the time from the command line
a3 190 jonas main: Ring the terminal's bell
a4 144 chioma main: Understand "4m30s"
a5 90 farid main: Redraw one line instead of printing many
a6 52 chioma main: Test the parser
a7 20 jonas main: Say what went wrong with the time
b1 3 farid names<a7: Let a timer have a name

=== README.md a1
# kettle

A timer for the terminal. It counts down, it rings, it gets out of the way.

a4| ```console
a4| $ kettle 4m30s
b1| $ kettle 4m30s "green tea"
a4| ```

=== Cargo.toml a1
[package]
name = "kettle"
version = "0.4.0"
edition = "2021"

=== src/main.rs a1
use std::{thread, time::Duration};
a5| use std::io::{self, Write};

a4| mod parse;
a4| 
fn main() {
-a2|     let mut left = 180;
a2-a4|     let mut left: u64 = std::env::args().nth(1).and_then(|a| a.parse().ok()).unwrap_or(180);
a4|     let text = std::env::args().nth(1).unwrap_or_else(|| "3m".into());
a4-a7|     let mut left = parse::seconds(&text).expect("no such time");
a7|     let mut left = match parse::seconds(&text) {
a7|         Ok(seconds) => seconds,
a7|         Err(problem) => {
a7|             eprintln!("kettle: {problem}");
a7|             std::process::exit(2);
a7|         }
a7|     };
b1|     let name = std::env::args().nth(2).unwrap_or_default();
    while left > 0 {
-a5|         println!("{}:{:02}", left / 60, left % 60);
a5-b1|         print!("\r{}:{:02} ", left / 60, left % 60);
b1|         print!("\r{}:{:02} {name} ", left / 60, left % 60);
a5|         io::stdout().flush().ok();
        thread::sleep(Duration::from_secs(1));
        left -= 1;
    }
-a3|     println!("Ready.");
a3|     println!("\x07\rReady.   ");
}

=== src/parse.rs a4
/// "90", "4m" and "4m30s" as seconds.
-a7| pub fn seconds(text: &str) -> Option<u64> {
a7| pub fn seconds(text: &str) -> Result<u64, String> {
    let (mut total, mut number) = (0, String::new());
    for sign in text.chars() {
        match sign {
            '0'..='9' => number.push(sign),
-a7|             'h' | 'm' | 's' => {
a7|             'h' | 'm' | 's' if !number.is_empty() => {
                let unit = match sign { 'h' => 3600, 'm' => 60, _ => 1 };
-a7|                 total += number.parse::<u64>().ok()? * unit;
a7|                 total += number.parse::<u64>().map_err(|_| format!("{number} is too long to wait"))? * unit;
                number.clear();
            }
-a7|             _ => return None,
a7|             _ => return Err(format!("\"{sign}\" in \"{text}\" is no part of a time, try 4m30s")),
        }
    }
-a7|     Some(total + number.parse::<u64>().unwrap_or(0))
a7|     Ok(total + number.parse::<u64>().unwrap_or(0))
}
a6| 
a6| #[cfg(test)]
a6| mod tests {
a6|     use super::seconds;
a6| 
a6|     #[test]
a6|     fn reads_times() {
a6-a7|         for (text, expected) in [("90", Some(90)), ("4m", Some(240)), ("4m30s", Some(270)), ("tea", None)] {
a6-a7|             assert_eq!(seconds(text), expected);
a7|         for (text, expected) in [("90", 90), ("4m", 240), ("4m30s", 270), ("1h5", 3605)] {
a7|             assert_eq!(seconds(text), Ok(expected));
a6|         }
a7|         assert!(seconds("tea").is_err());
a6|     }
a6| }
